import { randomUUID } from 'node:crypto'
import { lstat, readFile, realpath, rm, writeFile } from 'node:fs/promises'
import { dirname, join, sep } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { isRecord } from '#shared/core/record.ts'
import {
  GAME_TUNING_FILES,
  type GameTuningFile,
  type GameTuningItem,
  type GameTuningValue,
} from '#shared/preview/game-tuning.ts'
import { replaceFile } from '../../core/files/atomic-file.ts'
import { isMissing } from '../../core/files/if-missing.ts'

const MAX_VALUES = 100
const MAX_LABEL = 80
const MAX_FILE_BYTES = 256 * 1024
const ID = /^[A-Za-z][A-Za-z0-9_.-]{0,99}$/

/** A save that can't be done; the message is for the person. */
export class GameTuningError extends Error {
  statusCode = 409
}

/** The whole file; what this version doesn't know is written back as it was. */
interface TuningDocument {
  values: { value: GameTuningValue }[]
}

export type TuningRead =
  | { file: GameTuningFile; document: TuningDocument; values: GameTuningItem[]; error?: undefined }
  | { file: GameTuningFile; document?: undefined; values: []; error: string }
  | { file?: undefined; document?: undefined; values: []; error?: undefined }

/** Reads the project's tuning file; what is wrong with it becomes `error`. */
export async function readGameTuning(workspace: string): Promise<TuningRead> {
  for (const file of GAME_TUNING_FILES) {
    try {
      const text = await readRegularFile(workspace, join(workspace, file))
      return { file, ...parseGameTuning(text) }
    } catch (error) {
      if (!isMissing(error)) return { file, values: [], error: errorMessage(error) }
    }
  }
  return { values: [] }
}

async function readRegularFile(workspace: string, path: string) {
  const status = await lstat(path)
  if (!status.isFile()) throw new Error('It must be a regular file, not a link or a folder.')
  if (status.size > MAX_FILE_BYTES) throw new Error('It is larger than 256 KiB.')
  const [root, real] = await Promise.all([realpath(workspace), realpath(path)])
  if (!real.startsWith(root + sep)) throw new Error('It must be inside the project.')
  return readFile(real, 'utf8')
}

/** The document and its values; fails with the sentence that says what is wrong. */
export function parseGameTuning(text: string): { document: TuningDocument; values: GameTuningItem[] } {
  const document = parseJson(text)
  if (!isRecord(document)) throw new Error('It must be a JSON object.')
  if (document.schemaVersion !== 1) throw new Error('"schemaVersion" must be 1.')
  const { values } = document
  if (!Array.isArray(values)) throw new Error('"values" must be a list.')
  if (values.length > MAX_VALUES) throw new Error(`"values" can hold at most ${MAX_VALUES} entries.`)

  const ids = new Set<string>()
  const items = values.map((entry: unknown, index) => parseItem(entry, index, ids))
  return { document: document as unknown as TuningDocument, values: items }
}

function parseItem(entry: unknown, index: number, ids: Set<string>): GameTuningItem {
  if (typeof entry !== 'object' || entry === null) throw new Error(`values[${index}] must be an object.`)
  const { id, label, value, min, max, step } = entry as Record<string, unknown>
  if (typeof id !== 'string' || !ID.test(id)) {
    throw new Error(
      `values[${index}].id must start with a letter and use only letters, digits, ".", "_" and "-".`,
    )
  }
  if (ids.has(id)) throw new Error(`The id "${id}" is used twice.`)
  ids.add(id)
  if (typeof label !== 'string' || !label.trim() || label.length > MAX_LABEL)
    throw new Error(`"${id}" needs a label of at most ${MAX_LABEL} characters.`)
  if (typeof value === 'boolean') return { id, label, value }

  if (!isNumber(value)) throw new Error(`"${id}" needs a value that is a number or true or false.`)
  if (!isNumber(min) || !isNumber(max) || min >= max)
    throw new Error(`"${id}" needs a "min" below its "max".`)
  if (value < min || value > max) throw new Error(`"${id}" has the value ${value}, outside ${min} to ${max}.`)
  if (step === undefined) return { id, label, value, min, max }
  if (!isNumber(step) || step <= 0) throw new Error(`"${id}" needs a "step" above 0.`)
  return { id, label, value, min, max, step }
}

/** Puts new values into the file's document and replaces the file. */
export async function writeGameTuning(
  workspace: string,
  { file, document }: Extract<TuningRead, { document: TuningDocument }>,
): Promise<void> {
  const text = `${JSON.stringify(document, null, 2)}\n`
  if (Buffer.byteLength(text) > MAX_FILE_BYTES)
    throw new GameTuningError('Saved, it would be larger than 256 KiB.')
  const path = join(workspace, file)
  // A dot file, so that the preview doesn't reload for it.
  const temporary = join(dirname(path), `.tuning-${randomUUID()}.tmp`)
  try {
    await writeFile(temporary, text, { flag: 'wx' })
    await replaceFile(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (error) {
    throw new Error(`It isn't valid JSON: ${errorMessage(error)}`, { cause: error })
  }
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value)
}
