import type { Client } from '../support/client.ts';

export const TEMPLATES = '/api/print-templates';

/** A payload with its keys out of order. */
export function payloadWith(grandTotal: string) {
  return {
    schemaVersion: 1,
    format: 'harbrin-merchant-print-template',
    blocks: [{ visible: true, labels: { tax: 'VAT', grandTotal }, kind: 'totals' }, { kind: 'message' }],
    documentType: 'receipt',
  };
}

export const PAYLOAD = payloadWith('Итого');

/** Written out by hand, and digested with sha256sum. */
export const CANONICAL =
  '{"blocks":[{"kind":"totals","labels":{"grandTotal":"Итого","tax":"VAT"},"visible":true},{"kind":"message"}],"documentType":"receipt","format":"harbrin-merchant-print-template","schemaVersion":1}';
export const CHECKSUM = '55ca3a6344f917f3ee2fc6ad490b942856fd2a9cf9e60223c420967dbc03ddd8';

/** Creates a template, takes it through the given steps and returns its id. */
export async function addTemplate(owner: Client, ...steps: ('activate' | 'archive')[]): Promise<string> {
  const { template } = await owner.post(TEMPLATES, { name: 'Main Receipt', payload: PAYLOAD }).ok();
  for (const step of steps) await owner.post(`${TEMPLATES}/${template.id}/${step}`).ok();
  return template.id;
}
