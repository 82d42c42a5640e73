import { createPublicKey, verify } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { BRIVALTO_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'

export const MARKET_KEYS_FILE = 'plugin-market-keys.json'

export interface ReleaseKey {
  /** An Ed25519 key as SubjectPublicKeyInfo DER, in base64. */
  publicKey: string
  publishers: '*' | readonly string[]
  /** A publisher that "*" doesn't cover. */
  except?: string
}

/** By key id. */
export type ReleaseKeys = Readonly<Record<string, ReleaseKey>>

/** The keys of the default market, a setting of the build. */
export const MARKET_RELEASE_KEYS: ReleaseKeys = {}

const checkKeys = jsonCheck(
  Type.Record(
    Type.String(),
    Type.Object({
      publicKey: Type.String(),
      publishers: Type.Union([Type.Literal('*'), Type.Array(Type.String())]),
    }),
  ),
)

/** The build's keys and those that the person put into the data folder. Fails when their file is damaged. */
export async function readMarketKeys(dataDirectory: string, own = MARKET_RELEASE_KEYS): Promise<ReleaseKeys> {
  const path = join(dataDirectory, MARKET_KEYS_FILE)
  const text = await readFile(path, 'utf8').catch(ifMissing(undefined))
  if (text === undefined) return own
  const { value, problem } = checkKeys(JSON.parse(text.trimStart()))
  if (!value) throw new Error(`${path} isn't a table of release keys: ${problem}`)
  const added = Object.entries(value).map(([id, { publicKey, publishers }]): [string, ReleaseKey] => [
    id,
    { publicKey, publishers, except: BRIVALTO_PUBLISHER },
  ])
  return { ...Object.fromEntries(added), ...own }
}

export function signsFor({ publishers, except }: ReleaseKey, publisher: string): boolean {
  return publishers === '*' ? publisher !== except : publishers.includes(publisher)
}

/** False also for a key or a signature (base64) that can't be decoded. */
export function isSignedBy({ publicKey }: ReleaseKey, message: Uint8Array, signature: string): boolean {
  try {
    const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' })
    return key.asymmetricKeyType === 'ed25519' && verify(null, message, key, Buffer.from(signature, 'base64'))
  } catch {
    return false
  }
}
