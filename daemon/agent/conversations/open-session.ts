import { closeSync, openSync, readFileSync, readSync, renameSync, writeFileSync } from 'node:fs'
import type { SessionManager } from '@earendil-works/pi-coding-agent'
import { isRecord } from '#shared/core/record.ts'
import { pathBeside } from '../../core/files/atomic-file.ts'
import { mendSession } from './sound-entries.ts'
import { withWholeWrites } from './whole-writes.ts'

/** Opens an existing session file to append to it, or to run an agent on it. */
export async function openSession(
  path: string,
  folder: string,
  workspacePath: string,
): Promise<SessionManager> {
  const framework = await import('@earendil-works/pi-coding-agent')
  if (!isCurrent(path)) upgrade(path, framework)
  return withWholeWrites(mendSession(framework.SessionManager.open(path, folder, workspacePath)))
}

/** How a session file of the current version begins. */
const CURRENT_START = '{"type":"session","version":3,'

function isCurrent(path: string): boolean {
  const file = openSync(path, 'r')
  try {
    const start = Buffer.alloc(CURRENT_START.length)
    readSync(file, start, 0, start.length, 0)
    return start.toString() === CURRENT_START
  } finally {
    closeSync(file)
  }
}

/**
 * Upgrades an older file atomically. The framework would truncate and rewrite it, so a full disk or a crash would lose
 * the conversation. Synchronous, because an agent may start writing at any `await`.
 */
function upgrade(path: string, framework: typeof import('@earendil-works/pi-coding-agent')) {
  const entries = framework.parseSessionEntries(readFileSync(path, 'utf8')).filter(isRecord)
  const [header] = entries
  if (header?.type !== 'session' || (header.version ?? 1) >= framework.CURRENT_SESSION_VERSION) return
  framework.migrateSessionEntries(entries)
  const upgraded = pathBeside(path, 'tmp')
  writeFileSync(upgraded, entries.map((entry) => `${JSON.stringify(entry)}\n`).join(''), { flush: true })
  renameSync(upgraded, path)
}
