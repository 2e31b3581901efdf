/** The text as a QR code for a screen: a PNG data URL, 256 pixels wide. */
export async function qrDataUrl(text: string): Promise<string> {
  const { default: qrcode } = await import('qrcode');
  return qrcode.toDataURL(text, { errorCorrectionLevel: 'M', width: 256 });
}

/** The text as a QR code to be scanned from a guest's phone: PNG bytes, 480 pixels wide. */
export async function qrCardPng(text: string): Promise<Buffer> {
  const { default: qrcode } = await import('qrcode');
  return qrcode.toBuffer(text, { errorCorrectionLevel: 'M', margin: 2, width: 480 });
}

/** The text as a QR code to be printed: a PNG data URL of this width in pixels, with a quiet zone in modules. */
export async function qrPrintDataUrl(text: string, size: { width: number; margin: number }): Promise<string> {
  const { default: qrcode } = await import('qrcode');
  return qrcode.toDataURL(text, { errorCorrectionLevel: 'M', ...size });
}
