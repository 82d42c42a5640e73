import { basename, join } from 'node:path'
import { runProgram } from '../../core/processes/run-program.ts'
import { npmShimTarget } from '../processes/npm-shim.ts'
import type { Host } from './environment.ts'

const REGISTRY_TIMEOUT = 10_000
const PACKAGE_REGISTRY =
  'HKCU\\Software\\Classes\\Local Settings\\Software\\Microsoft\\Windows\\CurrentVersion\\AppModel\\Repository\\Packages'

/** Whether a path is a command script that discovery can't see through without running it. */
export function isUnusableScript(host: Host, runtime: string, path: string): boolean {
  return /\.(?:cmd|bat|ps1)$/i.test(path) && !isReadableShim(host, runtime, path)
}

function isReadableShim(host: Host, runtime: string, path: string) {
  if (runtime === 'codex-cli') return isCodexNpmShim(host, path)
  return host.platform === 'win32' && npmShimTarget(path, host.environment) !== undefined
}

export function isCodexNpmShim({ platform }: Host, path: string): boolean {
  return platform === 'win32' && /^codex\.(?:cmd|ps1)$/i.test(basename(path))
}

/** Where npm puts Codex's program below the folder of its shim. Older releases used "codex" and the main package. */
export function windowsNpmCodexCandidates(folder: string): string[] {
  const [architecture, processor] = process.arch === 'arm64' ? ['arm64', 'aarch64'] : ['x64', 'x86_64']
  const platformPackage = `node_modules/@openai/codex-win32-${architecture}`
  const main = join(folder, 'node_modules/@openai/codex')
  return [join(main, platformPackage), join(folder, platformPackage), main].flatMap((root) =>
    ['bin', 'codex'].map((inner) => join(root, 'vendor', `${processor}-pc-windows-msvc`, inner, 'codex.exe')),
  )
}

export function windowsNpmOpenCodeCandidates(folder: string): string[] {
  return ['@opencode/cli', 'opencode-ai'].map((name) =>
    join(folder, 'node_modules', name, 'bin/opencode.exe'),
  )
}

/** Store applications live in a folder that can't be listed, but the registry names each package's folder. */
export async function readWindowsStorePackageRoots(host: Host, prefix: string): Promise<string[]> {
  const packages = (await registryQuery(host, PACKAGE_REGISTRY)).filter(
    (line) => /^HKEY_/i.test(line) && line.slice(line.lastIndexOf('\\') + 1).startsWith(prefix),
  )
  const values = await Promise.all(packages.map((key) => registryQuery(host, key, '/v', 'PackageRootFolder')))
  return values.flat().flatMap((line) => /\bREG_(?:EXPAND_)?SZ\s+(.+)/.exec(line)?.[1] ?? [])
}

async function registryQuery({ environment }: Host, ...args: string[]) {
  const options = { env: environment, timeoutMs: REGISTRY_TIMEOUT }
  const { code, stdout } = await runProgram('reg.exe', ['query', ...args], options)
  return code === 0 ? stdout.split('\n').map((line) => line.trim()) : []
}
