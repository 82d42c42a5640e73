import { createHash, createPublicKey, type KeyObject } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { JsonCheck } from '#shared/core/json-check.ts'
import { writeFileAtomic } from '../daemon/core/files/atomic-file.ts'
import { ifMissing } from '../daemon/core/files/if-missing.ts'

const POINTER = 'index.json'

/** Changes a market's index; the first change makes it. The pointer is written last, so a reader never meets a file that isn't there yet. */
export async function changeIndexFile<Index>(
  out: string,
  { empty, check }: { empty: Index; check: JsonCheck<Index> },
  change: (index: Index) => unknown,
): Promise<void> {
  const pointer = await readFile(join(out, POINTER), 'utf8').catch(ifMissing(undefined))
  const index: Index = pointer
    ? JSON.parse(await readFile(join(out, JSON.parse(pointer).latest), 'utf8'))
    : empty
  await change(index)
  const text = JSON.stringify(index)
  const { problem } = check(JSON.parse(text))
  if (problem) throw new Error(`The index would be invalid: ${problem}`)
  const latest = await publish(out, `index.${sha256(text)}.json`, text)
  await publish(out, POINTER, `${JSON.stringify({ latest })}\n`)
}

/** The id comes from the key itself, so the keys of two markets never clash. */
export function publicSide(privateKey: KeyObject) {
  const der = createPublicKey(privateKey).export({ type: 'spki', format: 'der' })
  return { id: `market-${sha256(der).slice(0, 16)}`, publicKey: der.toString('base64') }
}

export async function publish(out: string, path: string, data: string | Uint8Array): Promise<string> {
  await writeFileAtomic(join(out, path), data, { mode: 0o644 })
  return path
}

export function sha256(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex')
}
