import { randomUUID } from 'node:crypto'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import Type from 'typebox'
import { TOOL_IDS, type ToolId } from '#shared/core/contracts.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { definedOnly } from '#shared/core/record.ts'
import { migrateLegacyAudioJob } from '#shared/media/audio/audio-legacy.ts'
import type { ToolRun, ToolRunFile } from '#shared/media/tool-run.ts'
import { pathBeside, replaceFile } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { entryStatus } from '../../core/files/real-folder.ts'

const RUN_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i
const RUN_FILE_NAME =
  /^(?:output(?:-[1-4])?\.(?:png|jpg|webp|gif)|model(?:-\d+)?\.glb|output\.(?:mp4|mp3|wav|ogg)(?:\.audio\.json|\.srt|\.vtt)?)$/
const RECORD_FILE = 'run.json'
const MAX_TITLE_LENGTH = 40

const checkRecord = jsonCheck(
  Type.Object({
    version: Type.Literal(1),
    id: Type.String(),
    toolId: Type.Enum(TOOL_IDS),
    createdAt: Type.String(),
    files: Type.Array(
      Type.Object({ name: Type.String(), mediaType: Type.String(), assetId: Type.Optional(Type.String()) }),
    ),
    preview: Type.Optional(
      Type.Object({ fileName: Type.Enum(['preview.png', 'preview.jpg']), mediaType: Type.String() }),
    ),
  }),
)

export interface MediaBytes {
  bytes: Uint8Array
  mediaType: string
}

/** What a kind generated. */
export interface RunContent extends Pick<
  ToolRun,
  'model' | 'missing' | 'prompt' | 'requestedPrompt' | 'pluginChanges'
> {
  files: (ToolRunFile & MediaBytes)[]
  /** The picture that a 3D model was made from. */
  preview?: MediaBytes
}

/** A request failed after files arrived that were paid for. The runner stores them and reports `cause`. */
export class PartialRunError extends Error {
  readonly arrived: RunContent

  constructor(arrived: RunContent, cause: unknown) {
    super('The generation failed after files arrived', { cause })
    this.arrived = arrived
  }
}

/** Keeps each run in a folder of its own, which appears complete or not at all. */
export class RunStore {
  #folder: string

  constructor(folder: string) {
    this.#folder = folder
  }

  async load(): Promise<void> {
    await mkdir(this.#folder, { recursive: true })
  }

  async add(toolId: ToolId, { model, files, preview, ...changes }: RunContent): Promise<ToolRun> {
    const entries = files.map(({ bytes: _bytes, ...entry }) => entry)
    const run = { id: randomUUID(), toolId, model, createdAt: new Date().toISOString(), files: entries }
    const previewName = preview?.mediaType === 'image/png' ? 'preview.png' : 'preview.jpg'
    const record = {
      version: 1,
      ...run,
      preview: preview && { fileName: previewName, mediaType: preview.mediaType },
      ...changes,
    }

    const temporary = pathBeside(join(this.#folder, run.id), 'tmp')
    // Flushed, because the journal that could fetch the result again is cleared next.
    const write = (name: string, data: string | Uint8Array) =>
      writeFile(join(temporary, name), data, { flush: true })
    try {
      await mkdir(temporary, { recursive: true })
      await Promise.all(files.map(({ name, bytes }) => write(name, bytes)))
      if (preview) await write(previewName, preview.bytes)
      await write(RECORD_FILE, `${JSON.stringify(record, null, 2)}\n`)
      await replaceFile(temporary, join(this.#folder, run.id))
    } catch (error) {
      await rm(temporary, { recursive: true, force: true })
      throw error
    }
    return definedOnly({ ...run, ...changes })
  }

  /** Returns `undefined` for a run or file that is missing, half removed or invalid. */
  async file(runId: string, name: string): Promise<(MediaBytes & { preview?: MediaBytes }) | undefined> {
    const located = await this.locate(runId, name)
    if (!located) return undefined
    const { path, ...facts } = located
    return readFile(path).then((bytes) => ({ bytes, ...facts }), ifMissing(undefined))
  }

  /** Like `file`, with the file's path in place of its bytes. */
  locate(runId: string, name: string) {
    return this.#locate(runId, name).catch(ifMissing(undefined))
  }

  /** Where a file of a run lies on this computer. */
  path(runId: string, name: string): string {
    return join(this.#folder, runId, name)
  }

  async remove(runId: string): Promise<void> {
    if (RUN_ID.test(runId)) await rm(join(this.#folder, runId), { recursive: true, force: true })
  }

  async #locate(runId: string, name: string) {
    if (!RUN_ID.test(runId) || !isToolRunFileName(name)) return undefined
    const stored = parseJson(await readFile(this.path(runId, RECORD_FILE), 'utf8'))
    const { value: record } = checkRecord(migrateLegacyAudioJob(stored))
    if (record?.id !== runId || Number.isNaN(Date.parse(record.createdAt))) return undefined
    const entry = record.files.find((file) => file.name === name)
    if (!entry || !(await entryStatus(this.path(runId, name)))?.isFile()) return undefined

    const preview = record.preview && {
      bytes: await readFile(this.path(runId, record.preview.fileName)),
      mediaType: record.preview.mediaType,
    }
    return { path: this.path(runId, name), mediaType: entry.mediaType, ...(preview && { preview }) }
  }
}

function isToolRunFileName(name: string) {
  return RUN_FILE_NAME.test(name)
}

/** The name for a project: "A red dragon!" and "output-2.png" give "A-red-dragon-2.png". */
export function mediaName(prompt: string, fileName: string): string {
  const words = prompt.normalize('NFC').replace(/[^\p{L}\p{N}]+/gu, '-')
  const stem = Array.from(words).slice(0, MAX_TITLE_LENGTH).join('').replace(/^-|-$/g, '')
  if (!stem) return fileName
  return `${stem}${/-\d+(?=\.)/.exec(fileName)?.[0] ?? ''}${extname(fileName)}`
}
