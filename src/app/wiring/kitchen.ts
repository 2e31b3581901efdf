/*
 * Passes the payload of each orderChanged event to the kitchen socket's broadcast.
 */
import { notifyKdsUpdate } from '../../api/kitchen-socket/broadcast.ts';
import { on } from '../../shop/events.ts';

export function wireKitchen(): void {
  on('orderChanged', notifyKdsUpdate);
}
