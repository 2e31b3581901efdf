/*
 * Hands three functions of the closing code to the shift changeover, which belongs to the drawer
 * code.
 */
import { markDrawerCounted, recordShiftHandover } from '../../shop/closing/handover.ts';
import { closeSessionTxn } from '../../shop/closing/shift-freeze.ts';
import { shiftChangeover } from '../../shop/drawer/shifts.ts';

export function wireClosing(): void {
  shiftChangeover.provide({ closeSessionTxn, recordShiftHandover, markDrawerCounted });
}
