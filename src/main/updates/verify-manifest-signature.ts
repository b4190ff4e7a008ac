// Did the publisher write this manifest? Only they have the private key that belongs to the build's key.

import { createPublicKey, verify } from 'node:crypto'

const RAW_KEY_BYTES = 32
const SIGNATURE_BYTES = 64
// The bytes that Node expects before the raw key.
const KEY_HEADER = Buffer.from('302a300506032b6570032100', 'hex')

/** Key and signature are Base64. */
export function verifyManifestSignature(
  manifest: string,
  signature: string,
  publicKey: string,
): boolean {
  const rawKey = Buffer.from(publicKey, 'base64')
  const rawSignature = Buffer.from(signature, 'base64')
  if (rawKey.length !== RAW_KEY_BYTES || rawSignature.length !== SIGNATURE_BYTES) return false
  try {
    const key = createPublicKey({
      key: Buffer.concat([KEY_HEADER, rawKey]),
      format: 'der',
      type: 'spki',
    })
    return verify(null, Buffer.from(manifest), key, rawSignature)
  } catch {
    return false
  }
}
