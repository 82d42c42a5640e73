/*
 * Lets the page read the background service's state, restart it, open its logs and export
 * diagnostics. Each request fetches the daemon from the shell anew, so registering these handlers
 * doesn't need one yet.
 */
import { mkdir } from 'node:fs/promises'
import { isRecord } from '#shared/core/record.ts'
import type { Shell } from '../shell.ts'
import type { BridgeHost } from './bridge-host.ts'

const INVALID_SOURCE = 'Invalid background service source'

/** The local service's state, its restart, and what helps when it fails. */
export function serviceHandlers(bridge: BridgeHost, shell: Shell) {
  const { platform, shutdown, logs } = shell
  const { version, versions, folders } = platform.application
  const daemon = () => shell.daemon! // the window opens after it

  bridge.handle('brivalto:runtime-state', INVALID_SOURCE, () => daemon().state())
  bridge.handle('brivalto:restart-runtime', INVALID_SOURCE, async (options) => {
    if (shutdown.quitting) throw new Error(INVALID_SOURCE)
    // A refusal isn't an error for the caller: the service keeps running and its present state is
    // the answer. `undefined` means that nothing objects.
    if ((await shutdown.editorShutdownRefusal()) !== undefined) return daemon().state()
    return await daemon().restart({ safeMode: isRecord(options) && options.safeMode === true })
  })
  bridge.handle('brivalto:open-logs-directory', 'Invalid logs folder source', async () => {
    // The folder may not exist yet, and with `recursive` an existing one is no error.
    await mkdir(folders.logs, { recursive: true, mode: 0o700 })
    await platform.system.openPath(folders.logs)
  })
  bridge.handle('brivalto:export-diagnostics', 'Invalid diagnostics source', async () => {
    // Loaded at the first export, so that starting the shell doesn't pay for it.
    const { desktopDiagnosticsArchive } = await import('../logs/desktop-diagnostics.ts')
    const archive = await desktopDiagnosticsArchive({
      version,
      versions,
      logDirectory: folders.logs,
      logs: [logs.main, logs.daemon],
      redact: logs.redact,
      service: () => daemon().state(),
    })
    return new Uint8Array(archive)
  })
}
