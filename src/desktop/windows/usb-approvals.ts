/** The POS page may drive a USB printer itself, once whoever sits at the machine has allowed that device. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { dialog, type Session, type USBDevice } from 'electron';
import { writeFileAtomically } from '../../platform/atomic-file.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { fieldsOf, isList, parseJson } from '../../rules/fields.ts';

export function registerUsbDevicePermissions(session: Session, trustedOrigin: string): void {
  const file = join(host().dataDir, 'usb-printer-approvals.json');
  const persistedKeys = new Set<unknown>(readKeys(file));
  const approvedThisRun = new Set<unknown>();

  const isApproved = (device: unknown) =>
    persistedKeys.has(persistableKey(device)) || approvedThisRun.has(fieldsOf(device).deviceId);

  function approve(device: USBDevice): void {
    approvedThisRun.add(device.deviceId);
    const key = persistableKey(device);
    if (!key) return;
    persistedKeys.add(key);
    try {
      writeFileAtomically(file, JSON.stringify([...persistedKeys]));
    } catch (error) {
      log.warn('[Printer] Failed to persist USB device approval:', error);
    }
  }

  session.on('select-usb-device', async (event, { frame, deviceList: [device] }, answer) => {
    event.preventDefault();
    if (frame?.origin !== trustedOrigin || !device) return answer();
    if (!isApproved(device)) {
      if (!(await askToConnect(device))) return answer();
      approve(device);
    }
    answer(device.deviceId);
  });

  session.setDevicePermissionHandler(
    ({ deviceType, origin, device }) => deviceType === 'usb' && origin === trustedOrigin && isApproved(device),
  );
}

/** Without a serial number a device cannot be told from others of its make, so it is not remembered. */
function persistableKey(device: unknown): string | undefined {
  const { vendorId, productId, serialNumber } = fieldsOf(device);
  return serialNumber ? `${vendorId}:${productId}:${serialNumber}` : undefined;
}

function readKeys(file: string): string[] {
  try {
    const stored = parseJson(readFileSync(file, 'utf8'));
    return isList(stored) ? stored.filter((key) => typeof key === 'string') : [];
  } catch {
    return [];
  }
}

async function askToConnect(device: USBDevice): Promise<boolean> {
  try {
    const { response } = await dialog.showMessageBox({
      type: 'question',
      title: 'Connect USB printer',
      message: 'Pellic wants to connect to a USB device',
      detail: deviceLabel(device),
      buttons: ['Allow', 'Deny'],
      defaultId: 0,
      cancelId: 1,
    });
    return response === 0;
  } catch {
    return false;
  }
}

function deviceLabel({ productName, manufacturerName, vendorId, productId }: USBDevice): string {
  if (productName) return manufacturerName ? `${productName} (${manufacturerName})` : productName;
  const hex = (id: number) => id.toString(16).padStart(4, '0');
  return `USB device ${hex(vendorId)}:${hex(productId)}`;
}
