/*
 * Turns events of the desktop application into lines for its logs. Two functions hook into the
 * process and write to the log they are given: one wraps the console methods, the other listens
 * for the error that ends the process. The remaining ones only build text from what they receive
 * and leave the writing to their caller.
 */
import { inspect, format } from 'node:util'
import type { LogRedactor } from '#shared/core/redaction/log-redaction.ts'
import type { RuntimeServiceState } from '#shared/core/runtime-service.ts'
import type { RotatingLogFile } from './rotating-log-file.ts'

const MAX_RENDERER_MESSAGE = 4000

/** Copies the shell's console into its log; a packaged application shows none. */
export function recordConsole(log: Pick<RotatingLogFile, 'line'>) {
  for (const method of ['debug', 'log', 'info', 'warn', 'error'] as const) {
    // Taken before the method is replaced: calling `console[method]` inside the replacement would
    // call itself without end.
    const print = console[method].bind(console)
    console[method] = (...values: unknown[]) => {
      log.line(`[${method}] ${format(...values)}`)
      print(...values)
    }
  }
}

/** Writes the error that ends the process, before it ends. */
export function recordUncaughtErrors(log: Pick<RotatingLogFile, 'line' | 'flushSync'>) {
  // This event only observes, and the process still ends afterwards. `line` alone would leave its
  // text waiting for a background write, hence the `flushSync`.
  process.on('uncaughtExceptionMonitor', (error: unknown, origin) => {
    const text = error instanceof Error ? (error.stack ?? error.message) : inspect(error)
    log.line(`[fatal] ${origin}: ${text}`)
    log.flushSync()
  })
}

interface RendererMessage {
  level: string
  message: string
  sourceId?: string
  lineNumber?: number
}

/** The lines of one console message of the interface; only warnings and errors give any. */
export function rendererConsoleLines(
  { level, message, sourceId = '', lineNumber = 0 }: RendererMessage,
  redact: LogRedactor,
): string[] {
  if (level !== 'warning' && level !== 'error') return []
  const file = sourceId.split(/[?#]/)[0]!.split('/').at(-1)
  // The source place is added after redaction, so the length limit applies to the message alone.
  const text = redact(message, { maxLength: MAX_RENDERER_MESSAGE }) + (file ? ` (${file}:${lineNumber})` : '')
  return text.split('\n').map((line) => `[renderer ${level}] ${line}`)
}

interface UpdateFailure {
  status: { type: string; phase?: string; code?: string; title?: string; detail?: string }
}

export function updateFailureLine({ status }: UpdateFailure): string | undefined {
  if (status.type !== 'error') return undefined
  return `[update] ${status.phase} failed (${status.code}): ${status.title}: ${status.detail}`
}

export function runtimeStateLine({ status, generation, recovered, error }: RuntimeServiceState): string {
  return `[service] ${status} (generation ${generation}${recovered ? ', recovered' : ''})${error ? `: ${error}` : ''}`
}
