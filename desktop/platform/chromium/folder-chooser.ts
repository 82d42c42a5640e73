import { execFile } from 'node:child_process'
import { resolve } from 'node:path'
import { promisify } from 'node:util'
import type { Application, Windows } from '../index.ts'
import { findOnPath } from './find-program.ts'
import { powerShellArguments } from './system.ts'

/** The exit code with which all of these tools tell that the person cancelled. */
const CANCELLED = 1

/** The system's folder chooser, since a page never learns a folder's path. `undefined` on a Linux without one. */
export function folderChooser(environment: Application['environment']): Windows['chooseFolder'] {
  const tool = findTool(environment)
  if (!tool) return undefined
  return async ({ title = 'Brivalto' }, parent) => {
    // The tool is a process of its own, whose dialog would outlive the application.
    const closing = new AbortController()
    const close = () => closing.abort()
    parent.once('closed', close)
    try {
      const { stdout } = await promisify(execFile)(tool.program, tool.args(title), {
        env: environment,
        windowsHide: true,
        signal: closing.signal,
      })
      const path = stdout.replace(/\r?\n$/, '')
      return path ? resolve(path) : undefined // without the slash that macOS appends
    } catch (error) {
      if (closing.signal.aborted || (error as { code?: unknown }).code === CANCELLED) return undefined
      throw error
    } finally {
      parent.off('closed', close)
    }
  }
}

function findTool(environment: Application['environment']) {
  if (process.platform === 'darwin') {
    const script = 'on run {title}\nactivate\nPOSIX path of (choose folder with prompt title)\nend run'
    return { program: '/usr/bin/osascript', args: (title: string) => ['-e', script, title] }
  }
  if (process.platform === 'win32')
    return { program: 'powershell.exe', args: (title: string) => powerShellArguments(windowsScript(title)) }
  const zenity = findOnPath('zenity', environment)
  if (zenity)
    return {
      program: zenity,
      args: (title: string) => ['--file-selection', '--directory', `--title=${title}`],
    }
  const kdialog = findOnPath('kdialog', environment)
  return kdialog
    ? { program: kdialog, args: (title: string) => ['--title', title, '--getexistingdirectory'] }
    : undefined
}

function windowsScript(title: string) {
  return `Add-Type -AssemblyName System.Windows.Forms
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = '${title.replaceAll("'", "''")}' }
if ($dialog.ShowDialog((New-Object Windows.Forms.Form -Property @{ TopMost = $true })) -eq 'OK') { $dialog.SelectedPath }`
}
