import { asRecord, isRecord, ownEntry } from '#shared/core/record.ts'

// The checks are written by hand: every host imports this module, and a schema library would double its start time.

export const EXTENSION_HOST_PROTOCOL_VERSION = 5
/** The limit of a call's result as JSON, and of an answer to a models or sessions request. */
export const HOST_RESULT_MAX_BYTES = 8 * 1024 * 1024
/** The limit of a progress, error or log text, and of a progress link. */
export const HOST_MESSAGE_MAX_CHARS = 2000
export const HOST_PROGRESS_INTERVAL_MS = 100
/** How many browser, sessions or models requests of one host may be open, each. */
export const HOST_MAX_OPEN_REQUESTS = 64
/** The host's file descriptor for the channel, which carries one JSON message per line. */
export const HOST_CHANNEL_FD = 4
export const PROJECT_TYPE_HOOKS = ['createProject', 'buildWeb', 'gameUse'] as const

export type ProjectTypeHook = (typeof PROJECT_TYPE_HOOKS)[number]
export type CallKind = 'tool' | 'command' | 'projectType' | 'hook'
export type RequestFamily = 'browser' | 'sessions' | 'models' | 'game'
export type HostLogLevel = 'info' | 'warn' | 'error'
export type HostConfiguration = Record<string, unknown>

/** What a host needs to activate a plugin. The lists name what its code may register. */
export interface HostPlugin {
  id: string
  version: string
  root: string
  /** The entry module, relative to `root`. */
  entry: string
  dataFolder: string
  configuration: HostConfiguration
  tools: string[]
  /** The native handlers of commands, canvas nodes and asset sources. */
  commands: string[]
  projectTypes: string[]
  hooks: string[]
  game: boolean
  models: boolean
  panels: boolean
  sessions: boolean
}

export interface EngineStartOptions {
  executable: string
  args: string[]
  /** Defaults to the project folder. */
  cwd?: string
  /** The name that the person sees. */
  label?: string
}

export interface HostStats {
  rss: number
  heapUsed: number
  plugins: string[]
}

export interface OperationRequest extends Record<string, unknown> {
  operation: string
}
export type BrowserRequest =
  | { operation: 'open'; url: string }
  | { operation: 'panel'; panel: string; state?: unknown }
export type ModelsRequest = { operation: 'list' } | { operation: 'complete'; request?: unknown }

export interface Invocation {
  plugin: string
  kind: CallKind
  /** For a project type: its id, a colon and the hook. */
  name: string
  input?: unknown
  turn?: string
  configuration?: HostConfiguration
  build?: { folder: string }
}

/** What the service asks and expects an answer to. */
export type ServiceRequest =
  | { type: 'activate'; plugin: HostPlugin }
  | ({ type: 'invoke' } & Invocation)
  | { type: 'deactivate'; plugin: string }
  | { type: 'stats' }

export interface ServiceReply {
  type: `${RequestFamily | 'engine'}-reply`
  id: number
  value?: unknown
  error?: string
}

export type ServiceMessage =
  | (ServiceRequest & { id: number })
  | { type: 'cancel' | 'shutdown'; id: number }
  | ServiceReply

export type HostAnswer =
  | { type: 'result'; id: number; value?: unknown }
  | { type: 'error'; id: number; message: string; cancelled?: boolean }
  | { type: 'activated'; id: number; tools: string[]; commands: string[]; ms: number }
  | { type: 'stats'; id: number; stats: HostStats }

/** What a plugin's code asks of the service. Ids count per family. */
export type HostRequest = { id: number; plugin: string } & (
  | { type: 'sessions' | 'game'; request: OperationRequest }
  | { type: 'browser'; request: BrowserRequest }
  | { type: 'models'; request: ModelsRequest }
)

export type EngineRequest = { id: number; plugin: string } & (
  | { type: 'engine-start'; options: EngineStartOptions }
  | { type: 'engine-stop'; session: number }
)

export type HostMessage =
  | { type: 'ready'; protocol: number }
  | { type: 'log'; plugin: string; level: HostLogLevel; text: string }
  | { type: 'progress'; id: number; message: string; url?: string }
  | { type: `${RequestFamily}-cancel`; id: number }
  | HostAnswer
  | HostRequest
  | EngineRequest

type Fields = Record<string, unknown>

const always = () => true
const isOperationRequest = ({ plugin, request }: Fields) =>
  isText(plugin) && isText(asRecord(request).operation)

const CHECKS: Record<HostMessage['type'], (message: Fields) => boolean> = {
  ready: ({ protocol }) => isNumber(protocol),
  log: ({ plugin, level, text }) =>
    isText(plugin) && (level === 'info' || level === 'warn' || level === 'error') && isText(text),
  'engine-start': ({ plugin, options }) => isText(plugin) && validEngineStart(options),
  'engine-stop': ({ plugin, session }) => isText(plugin) && isNumber(session),
  result: always,
  error: ({ message, cancelled }) =>
    isText(message) && (cancelled === undefined || typeof cancelled === 'boolean'),
  progress: ({ message, url }) => isText(message) && (url === undefined || isProgressLink(url)),
  activated: ({ tools, commands, ms }) => isTextList(tools) && isTextList(commands) && isNumber(ms),
  sessions: isOperationRequest,
  game: isOperationRequest,
  browser({ plugin, request }) {
    const { operation, url, panel } = asRecord(request)
    return (
      isText(plugin) && ((operation === 'open' && isText(url)) || (operation === 'panel' && isText(panel)))
    )
  },
  models({ plugin, request }) {
    const { operation } = asRecord(request)
    return isText(plugin) && (operation === 'list' || operation === 'complete')
  },
  'models-cancel': always,
  'browser-cancel': always,
  'sessions-cancel': always,
  'game-cancel': always,
  stats({ stats }) {
    const { rss, heapUsed, plugins } = asRecord(stats)
    return isNumber(rss) && isNumber(heapUsed) && isTextList(plugins)
  },
}

/** Plugin code can write to the channel, so the service checks every field before it acts on a message. */
export function isHostMessage(value: unknown): value is HostMessage {
  if (!isRecord(value) || !isText(value.type)) return false
  const needsId = value.type !== 'ready' && value.type !== 'log'
  if (needsId && !isNumber(value.id)) return false
  return ownEntry(CHECKS, value.type)?.(value) ?? false
}

export function validEngineStart(value: unknown): value is EngineStartOptions {
  const { executable, args, cwd, label } = asRecord(value)
  return (
    isArgument(executable) &&
    executable.trim() !== '' &&
    Array.isArray(args) &&
    args.length <= 64 &&
    Array.from(args).every(isArgument) && // `every` alone skips the holes of a sparse array
    (cwd === undefined || isArgument(cwd)) &&
    (label === undefined || (isArgument(label) && label.length <= 120))
  )
}

export function isProgressLink(value: unknown): value is string {
  return isText(value) && value.length <= HOST_MESSAGE_MAX_CHARS && URL.parse(value)?.protocol === 'https:'
}

function isArgument(value: unknown): value is string {
  return isText(value) && value.length <= 4096 && !value.includes('\0')
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

function isNumber(value: unknown): value is number {
  return typeof value === 'number'
}

function isTextList(value: unknown) {
  return Array.isArray(value) && value.every(isText)
}
