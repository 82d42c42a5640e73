export type UpdatePhase = 'check' | 'download' | 'prepare' | 'install'

export interface UpdateFailure {
  type: 'error'
  phase: UpdatePhase
  code:
    | 'location'
    | 'save'
    | 'shutdown'
    | 'verification'
    | 'storage'
    | 'permission'
    | 'network'
    | 'installer'
    | 'unknown'
  title: string
  message: string
  /** The technical cause, without query strings. */
  detail: string
  /** The step that the interface offers again. */
  retry: 'check' | 'download' | 'install'
  version?: string
  dataSafe: true
}

export type DesktopUpdateStatus =
  | { type: 'idle' | 'checking' | 'up-to-date' }
  | { type: 'available' | 'ready' | 'installing'; version: string }
  | { type: 'downloading'; version: string; percent: number }
  | UpdateFailure

export interface DesktopUpdateState {
  currentVersion: string
  status: DesktopUpdateStatus
  /** The release last found; its notes are Markdown. */
  availableRelease?: { version: string; notes: string }
}

export type UpdateCheckOutcome = 'checked' | 'skipped' | 'failed'
