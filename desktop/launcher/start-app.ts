import { spawn } from 'node:child_process'
import { posix } from 'node:path'

/** Opens the application on a data folder. It outlives this process. */
export function startApp(dataDirectory: string, appPath: string | undefined) {
  // The variable that makes Electron run this command as a plain script.
  const { ELECTRON_RUN_AS_NODE: _asScript, ...environment } = process.env
  const { command, args } = appStartCommand(process.execPath, appPath, process.platform)
  const app = spawn(command, args, {
    detached: true,
    stdio: 'ignore',
    env: { ...environment, BRIVALTO_DATA_DIR: dataDirectory },
  })
  app.on('error', () => {}) // the call that waits for the application tells the client
  app.unref()
}

/** A Mac opens the bundle itself: an agent's sandbox would pass on to a child process, which then crashes. */
export function appStartCommand(executable: string, appPath: string | undefined, platform: NodeJS.Platform) {
  const bundle = posix.resolve(executable, '../../..')
  if (platform === 'darwin' && !appPath && bundle.endsWith('.app'))
    return { command: '/usr/bin/open', args: [bundle] }
  return { command: executable, args: appPath ? [appPath] : [] }
}
