import { basename, delimiter } from 'node:path'

/** The environment of a project's process, as the person's own terminal has it. */
export function projectProcessEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const own = Object.entries(environment).filter(([name]) => !isServiceVariable(name))
  return withoutNpm(Object.fromEntries(own))
}

function isServiceVariable(name: string) {
  const known = name.toUpperCase()
  return (
    // The application's own build of esbuild would replace the one that a project installs.
    name === 'ESBUILD_BINARY_PATH' ||
    known === 'DAEMON_HOST' ||
    known === 'DAEMON_PORT' ||
    known.startsWith('BRIVALTO_')
  )
}

/**
 * The environment without what `npm start` adds for the application. Its programs would go before the person's own
 * `node` and `tsc`, and its settings before a project's `.npmrc`.
 */
export function withoutNpm(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  if (environment.npm_lifecycle_event === undefined) return environment
  return Object.fromEntries(
    Object.entries(environment)
      .filter(([name, value]) => !isNpmVariable(name, value))
      .map(([name, value]) => [name, name.toUpperCase() === 'PATH' ? withoutNpmFolders(value) : value]),
  )
}

function isNpmVariable(name: string, value: string | undefined) {
  // npm names its default editor when the person has chosen none.
  return /^(npm_.*|INIT_CWD|NODE|COLOR)$/.test(name) || (name === 'EDITOR' && value === 'vi')
}

/** npm puts the packages' programs and then its own "node-gyp-bin" before the person's folders. */
function withoutNpmFolders(path = '') {
  const folders = path.split(delimiter)
  const last = folders.findLastIndex((folder) => basename(folder) === 'node-gyp-bin')
  return folders
    .filter((folder, at) => at > last || (at < last && !/node_modules[\\/]\.bin$/.test(folder)))
    .join(delimiter)
}
