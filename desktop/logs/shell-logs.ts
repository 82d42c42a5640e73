import { homedir } from 'node:os'
import { createLogRedactor, type LogRedactor } from '#shared/core/redaction/log-redaction.ts'
import { RotatingLogFile } from './rotating-log-file.ts'

export interface ShellLogs {
  /** The shell's own lines. */
  main: RotatingLogFile
  /** The service's output. */
  daemon: RotatingLogFile
  redact: LogRedactor
}

export function openShellLogs(directory: string): ShellLogs {
  const redact = createLogRedactor(homedir(), process.platform)
  const open = (name: string) => new RotatingLogFile({ directory, name, redact })
  return { main: open('main'), daemon: open('daemon'), redact }
}

/** A packaged Windows build has no console, and an unhandled stream error would end the process. */
export function ignoreBrokenStdio(streams: NodeJS.EventEmitter[] = [process.stdout, process.stderr]) {
  for (const stream of streams) {
    stream.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EPIPE' && error.code !== 'EBADF') throw error
    })
  }
}
