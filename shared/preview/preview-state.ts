import type { ProjectPackageManager } from '#shared/core/contracts.ts'
import { type KnownError } from '#shared/core/known-errors.ts'

/** Who shows a page of the game; "external" is one opened without a client, as in a system browser. */
export type PreviewSource = 'editor' | 'player' | 'playtest' | 'external'

export interface PreviewDiagnostic {
  kind: 'compile' | 'runtime' | 'load'
  message: string
  /** For the interface's own words about `message`. */
  knownError?: KnownError
  client?: string
  source?: PreviewSource
  path?: string
}

/** What a project's preview is doing, held in memory only. */
export interface PreviewState {
  /** "waiting": nothing can run yet. "stopped": nothing runs, a start is possible. */
  status: 'waiting' | 'stopped' | 'starting' | 'ready' | 'error'
  phase?: 'checking' | 'building' | 'installing' | 'launching' | 'connecting'
  startedAt?: string
  /** The folder it runs in, from the workspace; "." for the workspace itself. */
  directory?: string
  command?: string
  manager?: ProjectPackageManager
  managerSource?: string
  logs?: string
  url?: string
  /** Rises with every successful start: the interface reloads its page. */
  revision?: number
  error?: string
  /** For the interface's own words about `error`. */
  knownError?: KnownError
  /** Why the workspace can't run, for programs: "no-web-project". */
  issue?: string
  diagnostic?: PreviewDiagnostic
  diagnostics?: PreviewDiagnostic[]
  pages?: { client: string; source: PreviewSource; path: string }[]
  stopReason?: 'manual' | 'idle' | 'settings' | 'recovery'
}
