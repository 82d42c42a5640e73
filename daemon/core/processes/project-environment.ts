/** The environment of a project's process, without what belongs to the service. */
export function projectProcessEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(environment).filter(([name]) => !isServiceVariable(name)))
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
