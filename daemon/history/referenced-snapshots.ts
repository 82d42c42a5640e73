import { createReadStream } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import { ifMissing } from '../core/files/if-missing.ts'
import { CHECKPOINT_ENTRY, TURN_END_ENTRY } from './checkpoint-extension.ts'
import { isObjectId } from './checkpoint-objects/object-file.ts'

/** The prefix of every file-history entry type. */
const OWN_ENTRIES = 'brivalto-'

interface ReferencesSince {
  /** Only references in entries from this time on are kept. */
  before: number
  /** Called for each ended turn that began before that time, and so loses its undo. */
  turns?: (taken: number, checkpointId: string) => void
}

/** The snapshots that a project's conversations name, on every branch. */
export async function referencedSnapshots(
  conversationFolder: string,
  since?: ReferencesSince,
): Promise<Set<string>> {
  const snapshots = new Set<string>()
  for (const path of await conversationFiles(conversationFolder)) {
    const checkpoints = new Map<string, number>()
    for await (const line of ownLines(path)) {
      const entry = parseOwnEntry(line)
      if (!entry) continue
      const time = typeof entry.timestamp === 'string' ? Date.parse(entry.timestamp) : Number.NaN
      // An entry without a time keeps what it names.
      if (!since || !(time < since.before)) collectSnapshots(entry.data, snapshots)
      if (since?.turns) reportTurn(entry, time, checkpoints, since)
    }
  }
  return snapshots
}

async function conversationFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(ifMissing([]))
  return entries
    .filter((entry) => entry.isFile() && entry.name.endsWith('.jsonl'))
    .map(({ parentPath, name }) => join(parentPath, name))
}

/** The lines that can hold an entry of ours. A conversation with many images is too large for one string. */
async function* ownLines(path: string): AsyncGenerator<string> {
  let parts: string[] = []
  for await (const piece of createReadStream(path, { encoding: 'utf8', highWaterMark: 64 * 1024 })) {
    const [first, ...lines] = String(piece).split('\n')
    parts.push(first!)
    if (lines.length === 0) continue
    const last = lines.pop()!
    yield* [parts.join(''), ...lines].filter(isOwn)
    parts = [last]
  }
  yield* [parts.join('')].filter(isOwn)
}

function isOwn(line: string): boolean {
  return line.includes(`"${OWN_ENTRIES}`)
}

function parseOwnEntry(line: string): Record<string, unknown> | undefined {
  const entry = parseJson(line) // a line that was cut off is passed over, as by the agent framework
  if (!isRecord(entry) || entry.type !== 'custom') return undefined
  return typeof entry.customType === 'string' && entry.customType.startsWith(OWN_ENTRIES) ? entry : undefined
}

/** Searches every key at any depth, so that entries of other versions keep their snapshots too. */
function collectSnapshots(data: unknown, snapshots: Set<string>) {
  if (isObjectId(data)) snapshots.add(data)
  else if (typeof data === 'object' && data !== null) {
    for (const value of Object.values(data)) collectSnapshots(value, snapshots)
  }
}

function reportTurn(
  { id, customType, data }: Record<string, unknown>,
  time: number,
  checkpoints: Map<string, number>,
  { before, turns }: ReferencesSince,
) {
  if (!isRecord(data)) return
  if (customType === CHECKPOINT_ENTRY && typeof id === 'string' && typeof data.commit === 'string') {
    checkpoints.set(id, time)
  }
  if (customType !== TURN_END_ENTRY || typeof data.checkpoint !== 'string') return
  const taken = checkpoints.get(data.checkpoint)
  if (taken === undefined || !(taken < before)) return
  checkpoints.delete(data.checkpoint) // a restore copies ends to the new branch, so count each turn once
  turns?.(taken, data.checkpoint)
}
