/** Pairs the owner's companion app with the store, through the admin service. */
import { bindToDatabase } from '../../db/maintenance/admission.ts';
import { getCachedPairingCode, setCachedPairingCode } from '../../db/settings/installation-identity.ts';
import { qrDataUrl } from '../../platform/qr-code.ts';
import { isList, textOrUndefined } from '../../rules/fields.ts';
import { assertAccepted, readAnswer } from './network.ts';
import { signedFetch, signedPost } from './signed-request.ts';

interface PairingCode {
  code: string;
  expiresAt: string;
}

export async function currentPairingCode() {
  return pairingAnswer(getCachedPairingCode() ?? (await generatePairingCode(false)));
}

/** A new code, and every device that was paired is disconnected. */
export async function rotatePairingCode() {
  return pairingAnswer(await generatePairingCode(true));
}

export async function listPairedDevices(): Promise<unknown[]> {
  const response = await signedFetch('/api/pos/devices');
  const { devices } = await readAnswer(response);
  assertAccepted(response, 'Device list request failed');
  return isList(devices) ? devices : [];
}

async function generatePairingCode(revoke: boolean): Promise<PairingCode> {
  const inSameDatabase = bindToDatabase();
  const response = await signedPost('/api/pos/pairing-code', { revoke_devices: revoke });
  const answer = await readAnswer(response);
  assertAccepted(response, 'Pairing code request failed');
  const code = textOrUndefined(answer.code);
  if (!code) throw new Error('Pairing code response did not include a code');
  const expiresAt = textOrUndefined(answer.expires_at) ?? '';
  await inSameDatabase(() => setCachedPairingCode(code, expiresAt));
  return { code, expiresAt };
}

async function pairingAnswer({ code, expiresAt }: PairingCode) {
  return { pairing_code: code, expires_at: expiresAt, qr_data_url: await qrDataUrl(code) };
}
