import type { PluginMediaKind } from '#shared/plugins/manifest/index.ts'

/** What one virtual machine may allocate. */
export const MEDIA_SANDBOX_MEMORY_BYTES = 64 * 1024 * 1024
/** Requests of one call at the same time. */
export const MEDIA_SANDBOX_FETCHES = 4

/** An adapter's request as it wrote it. The network's rules check every field. */
export interface HostFetchRequest {
  url: string
  [field: string]: unknown
}

export interface HostFetchAnswer {
  status: number
  /** By their names in lower case. */
  headers: Record<string, string>
  body: string
  /** The token of a file that the service keeps for the generation, in place of the body. */
  file?: string
  metadata?: Record<string, unknown>
  requestId?: string
}

/** What crosses to the thread for one adapter step. */
export interface ThreadCall {
  /** The adapter module's text. */
  source: string
  /** The module's path in its package. It begins every message about the adapter. */
  file: string
  kind: PluginMediaKind
  step: string
  args: unknown[]
  /** How long the script itself may run; waiting for answers doesn't count. */
  cpuMs: number
  /** Refuses every request that isn't a plain read, with this message. */
  readOnly?: string
}

export type ToThread =
  | { type: 'call'; call: ThreadCall }
  | { type: 'answer'; id: string; answer?: HostFetchAnswer; refusal?: string }

/** A request and a result cross as JSON text, which costs the service's thread least. */
export type FromThread =
  /** The script runs between these two. */
  | { type: 'entered' }
  | { type: 'left'; usedMs: number }
  | { type: 'fetch'; id: string; request: string }
  | { type: 'log'; line: string }
  | { type: 'done'; value: string }
  | { type: 'failed'; message: string }
