import { readFile } from 'node:fs/promises'
import { ifMissing } from './if-missing.ts'

/** `undefined` for a missing file. */
export async function readJson(path: string): Promise<unknown> {
  const text = await readFile(path, 'utf8').catch(ifMissing(undefined))
  return text === undefined ? undefined : JSON.parse(text)
}
