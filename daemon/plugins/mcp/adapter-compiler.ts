import { fileURLToPath } from 'node:url'
import { createJiti, type Jiti, type JitiOptions } from 'jiti'

/** The adapter prints what failing servers say, secrets included, and the service's output goes to its log file. */
const NO_CONSOLE = 'const console = { log() {}, info() {}, debug() {}, warn() {}, error() {} };'

/** A module loader that compiles the adapter's TypeScript, and keeps the results in `cacheDirectory`. */
export function adapterCompiler(
  cacheDirectory: string,
  virtualModules?: JitiOptions['virtualModules'],
): Jiti {
  const plain = createJiti(import.meta.url, { fsCache: false })
  // The adapter looks for this package beside itself, and npm may put it into the framework's own folder.
  const framework = import.meta.resolve('@earendil-works/pi-coding-agent')
  const terminalInterface = fileURLToPath(plain.esmResolve('@earendil-works/pi-tui', framework))
  return createJiti(import.meta.url, {
    fsCache: cacheDirectory, // the default is a folder that every user of the computer can write code into
    virtualModules,
    alias: { '@earendil-works/pi-tui': terminalInterface },
    transform: (file) => ({
      code: plain.transform(file.ts ? { ...file, source: NO_CONSOLE + file.source } : file),
    }),
  })
}
