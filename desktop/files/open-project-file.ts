/*
 * Opens a project file in the way the person picked. Revealing and the default program go through
 * the platform; a named editor is started by `open` on macOS and reached through its URL scheme
 * elsewhere. The plain text editor has no such scheme, so outside macOS it works on Windows alone,
 * with Notepad.
 */
import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { promisify } from 'node:util'
import type { ProjectFileOpenMode } from '#shared/core/contracts.ts'
import type { Platform } from '../platform/index.ts'

const MAC_APPLICATIONS = { vscode: 'Visual Studio Code', zed: 'Zed', 'text-editor': 'TextEdit' }

export async function openProjectFile(
  { os, system }: Pick<Platform, 'os' | 'system'>,
  path: string,
  mode: ProjectFileOpenMode,
): Promise<void> {
  if (mode === 'reveal') return await system.reveal(path)
  if (mode === 'default') return await system.openPath(path)
  if (os === 'darwin') {
    await promisify(execFile)('/usr/bin/open', ['-a', MAC_APPLICATIONS[mode], path])
    return
  }
  if (mode !== 'text-editor') return await system.openExternal(editorLink(mode, path))
  if (os !== 'win32') throw new Error('A system text editor is not available on this platform')
  const notepad = spawn('notepad.exe', [path], { detached: true, stdio: 'ignore' })
  notepad.unref()
  // Waits for the start, not the end, of the editor. If it can't be started, the `error` event
  // rejects this wait.
  await once(notepad, 'spawn')
}

function editorLink(scheme: string, path: string) {
  const link = new URL(`${scheme}://file`)
  // The setter encodes everything else, but takes a percent sign for an escape that is already there.
  link.pathname = path.replaceAll('\\', '/').replaceAll('%', '%25')
  return link.href
}
