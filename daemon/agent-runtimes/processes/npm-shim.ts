import { existsSync, readFileSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'

const MAX_SHIM_BYTES = 4096
const LAUNCH = /"%~?dp0%?\\([^"%]+)"\s+%\*/i
const PROGRAM_ASSIGNMENT = /SET\s+"_prog=([^"]*)"/gi
const NODE = /(?:^|\\)node(?:\.exe)?$/i

type Environment = Record<string, string | undefined>

export interface Launch {
  file: string
  args: string[]
}

/**
 * What to start for an executable. Windows runs npm's ".cmd" shims only through its command interpreter, which would
 * parse the tools' long JSON arguments again, so the shim's own target is started instead.
 */
export function launchCommand(binaryPath: string, args: readonly string[], env: Environment): Launch {
  const target = process.platform === 'win32' ? npmShimTarget(binaryPath, env) : undefined
  return { file: target?.file ?? binaryPath, args: [...(target?.args ?? []), ...args] }
}

/** The program that an npm shim runs, or `node` with its script. `undefined` for any other file. */
export function npmShimTarget(shimPath: string, env: Environment): Launch | undefined {
  const text = /\.cmd$/i.test(shimPath) ? readShim(shimPath) : ''
  const launched = LAUNCH.exec(text)?.[1]
  if (!launched) return undefined
  const folder = dirname(shimPath)
  const target = resolve(folder, ...launched.split('\\'))
  if (!existsSync(target)) return undefined
  if (/\.exe$/i.test(target)) return { file: target, args: [] }

  if (![...text.matchAll(PROGRAM_ASSIGNMENT)].every(([, program]) => NODE.test(program!))) return undefined
  const node = [folder, ...(env.PATH ?? env.Path ?? '').split(';').filter(Boolean)]
    .map((each) => join(each, 'node.exe'))
    .find((file) => existsSync(file))
  return node ? { file: node, args: [target] } : undefined
}

function readShim(path: string) {
  try {
    return statSync(path).size > MAX_SHIM_BYTES ? '' : readFileSync(path, 'utf8')
  } catch {
    return ''
  }
}
