import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { dirname } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import type { Application, System } from '../index.ts'
import { findOnPath } from './find-program.ts'

/** An opener that can't do it says so at once; one that can may stay as long as the application that it started. */
const OPENER_FAILS_WITHIN = 1000
const TOOL_TIMEOUT = 5000
const WINDOWS_KEEP_AWAKE = `$power = Add-Type -Name Power -Namespace Brivalto -PassThru -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'
$power::SetThreadExecutionState([uint32]2147483649); [Console]::In.ReadToEnd()`

const run = (program: string, ...args: string[]) =>
  promisify(execFile)(program, args, { timeout: TOOL_TIMEOUT, windowsHide: true })

/** The operating system, through its own tools. `macBrowser` is the application whose browser draws the windows. */
export function createSystem(
  environment: Application['environment'],
  logFolder: string,
  macBrowser?: string,
): System {
  const awake = keepAwakeCommand(environment)
  return {
    async openExternal(link) {
      const isForBrowser = macBrowser && /^https?:/.test(link) && (await defaultBrowser()) === macBrowser
      await (isForBrowser ? openInPersonsRun(macBrowser, link) : open(link))
    },
    openPath: open,
    reveal,
    trash: async (path) => (await import('trash')).default(path, { glob: false }),
    handlesScheme: (scheme) =>
      schemeHandler(scheme).then(
        ({ stdout }) => stdout.trim() !== '',
        () => false,
      ),
    keepAwake:
      awake &&
      (() => {
        const holder = spawn(awake.program, awake.args, {
          stdio: ['pipe', 'ignore', 'ignore'],
          windowsHide: true,
        })
        holder.on('error', (error) => console.warn('Could not keep the computer awake', error))
        return () => holder.stdin.destroy()
      }),
    showError(title, message) {
      const reason = message.replace(/\n {4}at .*/g, '') // where in the code it was is in the log
      process.stderr.write(`${title}. ${reason}\nThe whole log is in ${logFolder}\n`)
    },
  }
}

export function powerShellArguments(script: string): string[] {
  return ['-NoProfile', '-STA', '-EncodedCommand', Buffer.from(script, 'utf16le').toString('base64')]
}

/**
 * macOS hands a browser's links to any of its runs, also to one that draws our windows. A new run without our profile
 * gives the link to the person's own, or becomes that.
 */
export async function openInPersonsRun(macBrowser: string, link: string): Promise<void> {
  const { openApp } = await import('open')
  await launched(await openApp(macBrowser, { newInstance: true, arguments: [link] }))
}

async function open(target: string) {
  await launched(await (await import('open')).default(target))
}

async function launched(opener: ChildProcess) {
  const [code] = await once(opener, 'exit', { signal: AbortSignal.timeout(OPENER_FAILS_WITHIN) }).catch(
    () => [opener.exitCode],
  )
  if (code) throw new Error('The system has no application that opens this.')
}

async function reveal(path: string) {
  if (process.platform === 'darwin') {
    await run('/usr/bin/open', '-R', path)
    return
  }
  if (process.platform === 'win32') {
    // Explorer ends with an error code also when it succeeds, and reads its own quotes. No file name holds one.
    await once(
      spawn('explorer.exe', [`/select,"${path}"`], { windowsVerbatimArguments: true, stdio: 'ignore' }),
      'spawn',
    )
    return
  }
  const item = pathToFileURL(path).href.replaceAll(',', '%2C') // a comma separates the array's items
  const fileManager = [
    '--dest=org.freedesktop.FileManager1',
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
  ]
  await run(
    'dbus-send',
    '--session',
    '--print-reply',
    ...fileManager,
    `array:string:${item}`,
    'string:',
  ).catch(() => open(dirname(path)))
}

/** `undefined` when macOS doesn't tell. */
function defaultBrowser() {
  return schemeHandler('https').then(
    ({ stdout }) => stdout.trim(),
    () => undefined,
  )
}

/** Prints nothing, or fails, when there is none. */
function schemeHandler(scheme: string) {
  if (process.platform === 'win32') return run('reg.exe', 'query', `HKCR\\${scheme}`, '/v', 'URL Protocol')
  if (process.platform !== 'darwin') return run('xdg-mime', 'query', 'default', `x-scheme-handler/${scheme}`)
  const script = `function run([link]) { ObjC.import('AppKit'); return $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString(link)).path.js ?? '' }`
  return run('/usr/bin/osascript', '-l', 'JavaScript', '-e', script, `${scheme}://`)
}

/** Each holds the computer awake until its input closes, which also happens when the shell is killed. */
function keepAwakeCommand(environment: Application['environment']) {
  if (process.platform === 'darwin') return { program: '/usr/bin/caffeinate', args: ['-i', 'cat'] }
  if (process.platform === 'win32')
    return { program: 'powershell.exe', args: powerShellArguments(WINDOWS_KEEP_AWAKE) }
  const program = findOnPath('systemd-inhibit', environment)
  return program
    ? { program, args: ['--what=sleep', '--who=Brivalto', '--why=An agent is working', 'cat'] }
    : undefined
}
