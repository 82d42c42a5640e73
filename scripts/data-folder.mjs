import { existsSync, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/**
 * Where projects, conversations and settings are, however the application is started from the checkout. A new one keeps
 * them where packages do: `git clean` deletes what lies in the checkout, and coding agents take it for their project.
 */
export function dataFolder(checkout, environment) {
  if (environment.BRIVALTO_DATA_DIR) return resolve(environment.BRIVALTO_DATA_DIR)
  const outside = join(applicationData(environment), 'Brivalto', 'data')
  const inCheckout = join(checkout, '.data') // where the first version kept them
  // Started once, that version leaves settings there but no games, and must not hide those that are outside.
  const whatCounts = existsSync(outside) ? join(inCheckout, 'projects') : inCheckout
  return holdsAnything(whatCounts) ? inCheckout : outside
}

function holdsAnything(folder) {
  try {
    return readdirSync(folder).some((name) => !name.startsWith('.'))
  } catch (error) {
    return error.code !== 'ENOENT' // another account's folder may hold games
  }
}

/** The same folder as Electron's "appData". */
function applicationData({ APPDATA, XDG_CONFIG_HOME }) {
  if (process.platform === 'win32') return APPDATA || join(homedir(), 'AppData', 'Roaming')
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return XDG_CONFIG_HOME || join(homedir(), '.config')
}
