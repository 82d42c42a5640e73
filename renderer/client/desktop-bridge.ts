import type { ProjectFileOpenMode } from '#shared/core/contracts.ts'
import type { RuntimeServiceState } from '#shared/core/runtime-service.ts'

export type ServiceDownload =
  | { status: 'saved' | 'canceled' }
  | { status: 'refused'; code: number; body: unknown }

/** What the interface uses of the desktop shell. In a plain browser there is no bridge, and any member may be missing. */
export interface DesktopBridge {
  runtime: { daemonUrl: string; token: string }
  platform?: string
  runtimeService?: {
    state(): Promise<RuntimeServiceState>
    onState(listener: (state: RuntimeServiceState) => void): () => void
    restart(options?: { safeMode?: boolean }): Promise<RuntimeServiceState>
  }
  exportDiagnostics?(): Promise<Uint8Array<ArrayBuffer>>
  saveServiceDownload?(route: string, version: string, fileName: string): Promise<ServiceDownload>
  openProjectFile?(projectId: string, path: string, mode?: ProjectFileOpenMode): Promise<void>
  /** Removes a project and moves its folder to the system's trash. */
  removeProject?(projectId: string): Promise<void>
  setAppearance?(appearance: 'light' | 'dark' | 'system'): Promise<void>
  zoom?: { get(): number; set(factor: number): void }
  updates?: { setAutomatic?(enabled: boolean): Promise<void> }
  browser?: object
}

declare global {
  var brivaltoDesktop: DesktopBridge | undefined
}

export function desktopBridge(): DesktopBridge | undefined {
  return globalThis.brivaltoDesktop
}
