/** The text as a QR code for a screen: a PNG data URL, 256 pixels wide. */
export async function qrDataUrl(text: string): Promise<string> {
  const { default: qrcode } = await import('qrcode');
  return qrcode.toDataURL(text, { errorCorrectionLevel: 'M', width: 256 });
}
