import type { LogRedactor } from '#shared/core/redaction/log-redaction.ts'
import type { RuntimeServiceState } from '#shared/core/runtime-service.ts'
import { diagnosticsArchive } from '../../daemon/core/logs/diagnostics.ts'

interface DesktopDiagnosticsOptions {
  version: string
  /** Versions of the desktop shell's platform. */
  versions?: Record<string, string>
  logDirectory: string
  /** The shell's open log files. */
  logs: { idle(): Promise<void> }[]
  redact: LogRedactor
  /** `undefined` before the service was ever started. */
  service: () => RuntimeServiceState | undefined
}

/** Builds the diagnostics archive when the service isn't answering. */
export async function desktopDiagnosticsArchive(
  { logs, service, ...options }: DesktopDiagnosticsOptions,
  now = new Date(),
): Promise<Buffer> {
  await Promise.all(logs.map((log) => log.idle()))
  const summary = async () => ({ exportedBy: 'desktop', service: serviceSummary(service()) })
  return await diagnosticsArchive({ ...options, summary }, now)
}

/** Without the service's address and token. */
function serviceSummary(state: RuntimeServiceState | undefined) {
  if (!state) return { status: 'not started' }
  const { status, generation, recovered, error } = state
  return { status, generation, recovered, ...(error !== undefined && { error }) }
}
