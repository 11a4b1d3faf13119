/*
 * Turns short texts into single buffers with AES-256-GCM and reads them back. The key is asked for
 * on every call and never kept here, so both directions throw while `keyNow` answers null.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { Secrets } from './shell'

export const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** Small secrets under a key that the operating system keeps for this user; null when it gave none. */
export function createSecrets(keyNow: () => Buffer | null): Secrets {
  function needKey(): Buffer {
    const key = keyNow()
    if (!key) throw new Error('This computer has no place for secrets')
    return key
  }
  return {
    available: () => keyNow() !== null,
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', needKey(), nonce)
      const bytes = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      // Nonce, tag, then ciphertext: a text of 5 bytes gives 12 + 16 + 5 = 33. `decrypt` cuts at
      // the same offsets.
      return Buffer.concat([nonce, cipher.getAuthTag(), bytes])
    },
    decrypt(bytes) {
      const decipher = createDecipheriv('aes-256-gcm', needKey(), bytes.subarray(0, NONCE_BYTES))
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES))
      // `final` throws when the tag does not match.
      return (
        decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
      )
    },
  }
}
