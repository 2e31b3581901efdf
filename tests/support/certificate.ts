/*
 * Nests DER elements by hand into an X.509 certificate and signs it with the private half of a key
 * pair made in the same call. The host name goes in as the common name and as the subject
 * alternative name, the one that TLS clients match. Reading the bytes back through X509Certificate
 * gives the PEM text and throws if they do not parse.
 */
import { generateKeyPairSync, sign, X509Certificate } from 'node:crypto';

/** One DER element of fewer than 65,536 bytes. */
function der(tag: number, ...parts: (Buffer | string)[]): Buffer {
  const content = Buffer.concat(parts.map((part) => Buffer.from(part)));
  const size = content.length;
  // Below 128 the size is its own length byte; otherwise the first byte tells how many follow.
  // Content of 300 bytes gives 0x82, 0x01, 0x2c.
  const length = size < 0x80 ? [size] : size < 0x100 ? [0x81, size] : [0x82, size >> 8, size & 0xff];
  return Buffer.concat([Buffer.from([tag, ...length]), content]);
}

const hex = (digits: string) => Buffer.from(digits, 'hex');
const sequence = (...parts: Buffer[]) => der(0x30, ...parts);

const VERSION_3 = hex('a003020102');
const SERIAL_1 = hex('020101');
const ECDSA_WITH_SHA256 = hex('300a06082a8648ce3d040302');
const COMMON_NAME = hex('0603550403');
const SUBJECT_ALT_NAME = hex('0603551d11');

/** A fresh key and a certificate for this host name, so that no key is checked in and no outside program is needed. */
export function selfSignedCertificate(hostname: string): { key: string; cert: string } {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  // Used below as both issuer and subject, which makes the certificate self-issued.
  const name = sequence(der(0x31, sequence(COMMON_NAME, der(0x0c, hostname))));
  const body = sequence(
    VERSION_3,
    SERIAL_1,
    ECDSA_WITH_SHA256,
    name,
    sequence(der(0x17, '200101000000Z'), der(0x18, '99991231235959Z')),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(0xa3, sequence(sequence(SUBJECT_ALT_NAME, der(0x04, sequence(der(0x82, hostname)))))),
  );
  // The signature covers exactly the bytes of the body. The zero byte before it says that the bit
  // string has no unused bits.
  const certificate = sequence(body, ECDSA_WITH_SHA256, der(0x03, hex('00'), sign('sha256', body, privateKey)));
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: new X509Certificate(certificate).toString(),
  };
}
