import { readFile } from 'node:fs/promises'
import { parse, type ParseError } from 'jsonc-parser'
import { isRecord, ownEntry } from '#shared/core/record.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { SettingsFileError } from '../../core/settings/settings-file.ts'
import { editJsoncList } from './formatted-jsonc.ts'

/** The model runtime's own file of providers and models. The person edits it too, comments and all. */
export interface ModelFile {
  text: string
  providers: Record<string, unknown>
}

export async function readModelFile(path: string): Promise<ModelFile> {
  const text = await readFile(path, 'utf8').catch(ifMissing('{}\n'))
  const root = parsed(text)
  const providers = isRecord(root) ? (root.providers ?? {}) : undefined
  if (!isRecord(providers)) throw new SettingsFileError('Invalid models.json; fix it before editing models')
  return { text, providers }
}

/** `undefined` for an invalid text. Most files have no comments, and `JSON.parse` reads those much faster. */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    const errors: ParseError[] = []
    const root: unknown = parse(text, errors, { allowTrailingComma: true })
    return errors.length > 0 ? undefined : root
  }
}

/** The models that the file gives a provider, custom or built in. */
export function providerModels(file: ModelFile, provider: string): Record<string, unknown>[] {
  const entry = ownEntry(file.providers, provider)
  return isRecord(entry) && Array.isArray(entry.models) ? entry.models.filter(isRecord) : []
}

export function withoutModel({ text }: ModelFile, provider: string, id: string): string {
  return editJsoncList(text, ['providers', provider, 'models'], (element) => {
    const model: unknown = parse(element)
    return isRecord(model) && model.id === id ? undefined : element
  })
}
