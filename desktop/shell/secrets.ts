import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { Secrets } from './shell'

const NONCE_BYTES = 12
const TAG_BYTES = 16

/** Small secrets under a key that the operating system keeps for this user. */
export function createSecrets(readKey: () => Buffer): Secrets {
  let key: Buffer | null = null
  const keyNow = () => (key ??= readKey())
  return {
    available() {
      try {
        return keyNow().length === 32
      } catch {
        return false
      }
    },
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', keyNow(), nonce)
      const bytes = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), bytes])
    },
    decrypt(bytes) {
      const decipher = createDecipheriv('aes-256-gcm', keyNow(), bytes.subarray(0, NONCE_BYTES))
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES))
      return (
        decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
      )
    },
  }
}
