/*
 * Keeps each panel's conversation in a JSON file of its own, at a path derived from the project,
 * plugin and panel. Reading checks the file's shape and refuses what it doesn't know, while a
 * missing file is simply an empty conversation. Writing trims the oldest entries first and
 * replaces the whole file. A coding agent's session is stored beside the entries, with their
 * number, and can be lost without losing them.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { PLUGIN_ASSISTANT_LIMITS, type PluginAssistantEntry } from '#shared/plugins/pages/plugin-assistant.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { readFileBounded } from '../../../core/files/bounded-read.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'
import { PluginAssistantError } from './run.ts'

/**
 * The version that is written. Version 1 is still accepted on reading, and becomes this one at the
 * next write.
 */
const THREAD_VERSION = 2
const THREAD_MAX_BYTES = 64 * 1024 * 1024

export interface PanelRef {
  projectId: string
  plugin: string
  panel: string
}

/** The coding agent's session that continues a conversation. */
const AgentSession = Type.Object({
  runtime: Type.String(),
  model: Type.String(),
  id: Type.String(),
  /** A hash of the system text and the tools, which an agent keeps for a whole session. */
  setup: Type.String(),
  /** How many entries were written with it. */
  entries: Type.Number(),
})
export type AgentSession = Type.Static<typeof AgentSession>

export interface Thread {
  entries: PluginAssistantEntry[]
  session?: AgentSession
}

const said = { text: Type.String(), at: Type.String() }
const ToolUse = Type.Object({
  id: Type.String(),
  name: Type.String(),
  input: Type.Optional(Type.Unknown()),
  result: Type.String(),
  error: Type.Optional(Type.Literal(true)),
})
/**
 * Checked apart from the thread, which accepts anything as its session. A damaged session then
 * reads as none, and the entries survive.
 */
const checkSession = jsonCheck(AgentSession)
const checkThread = jsonCheck(
  Type.Object({
    version: Type.Enum([1, THREAD_VERSION]),
    entries: Type.Array(
      Type.Union([
        Type.Object({ role: Type.Literal('user'), ...said, images: Type.Optional(Type.Number()) }),
        Type.Object({ role: Type.Literal('assistant'), ...said, tools: Type.Optional(Type.Array(ToolUse)) }),
      ]),
    ),
    session: Type.Optional(Type.Unknown()),
  }),
)

/**
 * The zero character keeps the parts apart: without it, 'a' with 'bc' and 'ab' with 'c' would
 * share a file. The first two digits of the hash name the folder.
 */
export function threadPath(directory: string, { projectId, plugin, panel }: PanelRef): string {
  const key = createHash('sha256').update([projectId, plugin, panel].join('\0')).digest('hex').slice(0, 32)
  return join(directory, key.slice(0, 2), `${key}.json`)
}

/**
 * Throws instead of returning an empty thread when the content can't be read, because a caller
 * would then write over it.
 */
export async function readThread(path: string): Promise<Thread> {
  const bytes = await readFileBounded(path, THREAD_MAX_BYTES).catch(ifMissing(undefined))
  if (!bytes) return { entries: [] }
  const { value } = checkThread(parseJson(bytes.toString()))
  if (!value)
    throw new PluginAssistantError(
      "This panel's conversation was kept by another version of Brivalto and can't be read here. Clear it to start a new one.",
      409,
    )
  return { entries: value.entries, session: checkSession(value.session).value }
}

export async function writeThread(
  path: string,
  { plugin, panel }: PanelRef,
  all: PluginAssistantEntry[],
  session?: Omit<AgentSession, 'entries'>,
): Promise<void> {
  const entries = newest(all)
  // Counts the entries after trimming, so the number matches what the file holds.
  const thread = { plugin, panel, entries, session: session && { ...session, entries: entries.length } }
  await writeFileAtomic(path, JSON.stringify({ version: THREAD_VERSION, ...thread }))
}

/** Within both limits and beginning with one of the person's messages, but never less than the last entry. */
function newest(all: PluginAssistantEntry[]) {
  const entries = all.slice(-PLUGIN_ASSISTANT_LIMITS.entries)
  let size = entries.reduce((sum, entry) => sum + sizeOf(entry), 0)
  // Stops at one entry, even if that is an assistant's or too large by itself. Dropping a user's
  // entry may bring an assistant's to the front, which then goes as well.
  while (entries.length > 1 && (size > PLUGIN_ASSISTANT_LIMITS.chars || entries[0]!.role !== 'user'))
    size -= sizeOf(entries.shift()!)
  return entries
}

/**
 * Characters of text, results and inputs, without names and ids. The text 'Hi' with the input
 * {"colour":"red"} and the result 'Painted.' counts 2 + 16 + 8 = 26.
 */
function sizeOf(entry: PluginAssistantEntry) {
  const uses = (entry.role === 'assistant' && entry.tools) || []
  return uses.reduce(
    (sum, { result, input = {} }) => sum + result.length + JSON.stringify(input).length,
    entry.text.length,
  )
}
