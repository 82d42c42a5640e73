/*
 * Moves stored settings from the old Azure provider id to the new one in four JSON files. For each
 * file a rule reads the parsed root and returns a list of edits, which are then applied to the
 * original text, so comments and layout outside the edited places survive. Files are handled
 * independently, and one that needs no edits is not written, so the migration can be run
 * repeatedly.
 */
import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import {
  applyEdits,
  findNodeAtLocation,
  modify,
  parse,
  parseTree,
  type JSONPath,
  type ParseError,
} from 'jsonc-parser'
import { isRecord } from '#shared/core/record.ts'
import { writeFileAtomic } from '../core/files/atomic-file.ts'
import { ifMissing } from '../core/files/if-missing.ts'

const LEGACY_ID = 'azure-openai-responses'
const CURRENT_ID = 'azure'
const BYTE_ORDER_MARK = '\uFEFF'

/** Sets or removes the value at a path, or with `rename` gives the entry there another key. */
type Edit = [path: JSONPath, value: unknown] | [path: JSONPath, value: undefined, rename: string]
type EditRule = (root: Record<string, unknown>) => Edit[]

/**
 * The agent framework renamed its Azure provider and leaves stored settings under the old id.
 * Legacy: before beta.4.8.
 */
export async function migrateAzureProviderId(agentDirectory: string, dataDirectory: string): Promise<void> {
  const results = await Promise.allSettled([
    updateJson(join(agentDirectory, 'auth.json'), (root) => renameKey(root, [])),
    updateJson(join(agentDirectory, 'models.json'), (root) => renameKey(root.providers, ['providers'])),
    updateJson(join(agentDirectory, 'settings.json'), agentSettings),
    updateJson(join(dataDirectory, 'model-visibility.json'), visibility),
  ])
  // Failures are gathered only after all four files have settled, so one damaged file does not
  // stop the others.
  const failures = results.flatMap((result) =>
    result.status === 'rejected' ? [result.reason as unknown] : [],
  )
  if (failures.length > 0)
    throw new AggregateError(failures, 'Could not migrate some Azure provider settings')
}

async function updateJson(path: string, rule: EditRule) {
  const file = await readFile(path, 'utf8').catch(ifMissing(''))
  // A quick test on the raw text, which also ends the work for a missing file, read as empty,
  // before it could fail as invalid JSON.
  if (!file.includes(LEGACY_ID)) return
  // The mark is set aside so that parsing and offsets work on the bare JSON text; it is put back
  // on writing.
  const mark = file.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : ''
  let text = file.slice(mark.length)
  const errors: ParseError[] = []
  const root: unknown = parse(text, errors, { allowTrailingComma: true })
  if (errors.length > 0 || !isRecord(root))
    throw new Error(`Could not migrate Azure settings in invalid ${basename(path)}`)
  const edits = rule(root)
  if (edits.length === 0) return
  // Edits run in order, and each works out its offsets from the text the one before left behind.
  for (const [place, value, newKey] of edits)
    text = newKey ? renameEntry(text, place, newKey) : setValue(text, place, value)
  await writeFileAtomic(path, mark + text)
}

function setValue(text: string, path: JSONPath, value: unknown): string {
  const formattingOptions = { tabSize: 2, insertSpaces: true }
  return applyEdits(text, modify(text, path, value, { formattingOptions }))
}

/** Only the key's own text changes: a person's comments stand around it. */
function renameEntry(text: string, path: JSONPath, key: string): string {
  // The path leads to the value; its parent is the property, whose first child is the key with its
  // quotes, hence JSON.stringify for the new one. The entry must exist, which renameKey has
  // checked.
  const { offset, length } = findNodeAtLocation(parseTree(text)!, path)!.parent!.children![0]!
  return text.slice(0, offset) + JSON.stringify(key) + text.slice(offset + length)
}

/** An existing entry under the new id wins over the old one. */
function renameKey(parent: unknown, path: JSONPath): Edit[] {
  if (!isRecord(parent) || !Object.hasOwn(parent, LEGACY_ID)) return []
  const entry = [...path, LEGACY_ID]
  return [Object.hasOwn(parent, CURRENT_ID) ? [entry, undefined] : [entry, undefined, CURRENT_ID]]
}

const agentSettings: EditRule = ({ defaultProvider, enabledModels, modelThinkingLevels }) => {
  const edits: Edit[] = defaultProvider === LEGACY_ID ? [[['defaultProvider'], CURRENT_ID]] : []
  if (Array.isArray(enabledModels)) {
    const renamed = enabledModels.map(renameModelPattern)
    if (renamed.some((pattern, index) => pattern !== enabledModels[index]))
      edits.push([['enabledModels'], renamed])
  }
  if (!isRecord(modelThinkingLevels)) return edits
  for (const [pattern, level] of Object.entries(modelThinkingLevels)) {
    const renamed = String(renameModelPattern(pattern))
    if (renamed === pattern) continue
    // With 'azure/a' present, the old 'azure-openai-responses/a' is just removed; otherwise its
    // level moves to the new pattern.
    edits.push([['modelThinkingLevels', pattern], undefined])
    if (!Object.hasOwn(modelThinkingLevels, renamed)) edits.push([['modelThinkingLevels', renamed], level])
  }
  return edits
}

const visibility: EditRule = (root) => {
  const edits = [
    ...renameKey(root.hidden, ['hidden']),
    ...renameKey(root.responsesTransports, ['responsesTransports']),
  ]
  const { disabled } = root
  if (Array.isArray(disabled) && disabled.includes(LEGACY_ID)) {
    const renamed = disabled.map((id: unknown) => (id === LEGACY_ID ? CURRENT_ID : id))
    // The Set drops a double: ['x', old, 'azure'] becomes ['x', 'azure', 'azure'] and then ['x',
    // 'azure'].
    edits.push([['disabled'], [...new Set(renamed)]])
  }
  for (const field of ['defaultImageModel', 'defaultVideoModel', 'defaultModel3D']) {
    const model = root[field]
    if (isRecord(model) && model.provider === LEGACY_ID) edits.push([[field, 'provider'], CURRENT_ID])
  }
  return edits
}

/** Patterns are a provider, a slash and a model. */
function renameModelPattern(pattern: unknown): unknown {
  if (typeof pattern !== 'string' || !pattern.startsWith(`${LEGACY_ID}/`)) return pattern
  // Keeps the slash and the model: 'azure-openai-responses/a' gives 'azure' plus '/a'.
  return CURRENT_ID + pattern.slice(LEGACY_ID.length)
}
