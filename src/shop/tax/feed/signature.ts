/*
 * Checks a detached base64 signature against the exact downloaded text, and answers false instead
 * of throwing when the signature or the key is unusable.
 */
import { createPublicKey, verify } from 'node:crypto';
import { TRUSTED_TAX_PACK_SIGNING_PUBLIC_KEY } from './release-feed.ts';

/** The base64 of exactly 64 bytes. */
const ED25519_SIGNATURE = /^[A-Za-z0-9+/]{86}==$/;

export function verifyTaxPackSignature(
  signedText: string,
  signatureText: string,
  publicKey = TRUSTED_TAX_PACK_SIGNING_PUBLIC_KEY,
): boolean {
  const signature = signatureText.trim();
  if (!ED25519_SIGNATURE.test(signature)) return false;
  try {
    // No digest is named because Ed25519 does its own hashing.
    return verify(null, Buffer.from(signedText), createPublicKey(publicKey), Buffer.from(signature, 'base64'));
  } catch {
    return false;
  }
}
