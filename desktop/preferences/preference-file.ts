import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import { pathBeside } from '../../daemon/core/files/atomic-file.ts'
import { isMissing } from '../../daemon/core/files/if-missing.ts'

// Synchronous: these files are a line long, and are read before the platform is ready.

export type Switch = Record<string, unknown> & { version: 1; enabled: boolean }

/** Neither member for a missing file. `unsupported` is the problem of a file that is JSON but not ours. */
export function readSwitch(path: string, unsupported: string): { stored?: Switch; problem?: Error } {
  try {
    const stored: unknown = JSON.parse(readFileSync(path, 'utf8'))
    return isSwitch(stored) ? { stored } : { problem: new Error(unsupported) }
  } catch (error) {
    return isMissing(error) ? {} : { problem: error as Error }
  }
}

function isSwitch(value: unknown): value is Switch {
  return isRecord(value) && value.version === 1 && typeof value.enabled === 'boolean'
}

export function writePreference(path: string, record: object) {
  mkdirSync(dirname(path), { recursive: true })
  const temporary = pathBeside(path, 'tmp')
  try {
    writeFileSync(temporary, `${JSON.stringify(record)}\n`, { mode: 0o600, flush: true })
    renameSync(temporary, path)
  } catch (error) {
    try {
      rmSync(temporary, { force: true })
    } catch {
      // The write's error is the one to report.
    }
    throw error
  }
}
