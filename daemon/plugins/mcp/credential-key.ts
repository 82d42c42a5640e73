import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { FileTooLargeError, readFileBounded } from '../../core/files/bounded-read.ts'
import { ifMissing } from '../../core/files/if-missing.ts'

const CIPHER = 'aes-256-gcm'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** Reads the key, and makes one when there is no file. A damaged file is never replaced. */
export async function loadCredentialKey(path: string): Promise<Buffer> {
  const stored = await readFileBounded(path, KEY_BYTES)
    .catch(ifMissing(undefined))
    .catch((error: unknown) => {
      throw error instanceof FileTooLargeError ? invalidKey() : error
    })
  if (stored && stored.length !== KEY_BYTES) throw invalidKey()
  if (stored) return stored

  const key = randomBytes(KEY_BYTES)
  await writeFileAtomic(path, key)
  return key
}

/** Base64 of the nonce, the authentication tag and the ciphertext. */
export function encrypt(key: Buffer, text: string): string {
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv(CIPHER, key, nonce)
  const ciphertext = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([nonce, cipher.getAuthTag(), ciphertext]).toString('base64')
}

/** Throws when the value was damaged or encrypted under another key. */
export function decrypt(key: Buffer, encrypted: string): string {
  const bytes = Buffer.from(encrypted, 'base64')
  const tagEnd = NONCE_BYTES + TAG_BYTES
  const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, NONCE_BYTES), { authTagLength: TAG_BYTES })
  decipher.setAuthTag(bytes.subarray(NONCE_BYTES, tagEnd))
  return Buffer.concat([decipher.update(bytes.subarray(tagEnd)), decipher.final()]).toString('utf8')
}

function invalidKey() {
  return new Error('Invalid plugin credential key')
}
