import { createHash } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { readFileBounded, readProjectText } from '../../core/files/bounded-read.ts'
import {
  endsInDevTool,
  isDevTool,
  isPlainFileServer,
  startedPrograms,
} from '../../projects/package-scripts.ts'
import type { PreviewWorkspace } from '../../projects/startup-folder.ts'
import { previewDependencyDirectory } from '../preview-launch.ts'
import { declaredPackages } from '../project-dependencies/index.ts'

/** The server that a game brings along, as its command and its code tell of it. */
interface GameServer {
  /** Changes with the code that its programs run, except those that load their code again by themselves. */
  code: string
  /**
   * A program of the game's own has to be started again to show changed files, and a plain file server's pages have to be
   * loaded again. `undefined` for tools that do it by themselves, and for what isn't known.
   */
  kind?: 'program' | 'files'
  /** The tool that serves the page can't be told where to listen, but prints it. */
  printsAddress: boolean
  /** Programs of the game's own run beside that tool, and may not take its port. */
  hasCompany: boolean
}

const NO_SERVER: GameServer = { code: '', printsAddress: false, hasCompany: false }

const INTERPRETER = /^(?:node|tsx|ts-node|bun|deno|python3?)$/
const WATCHES_ITSELF = /^(?:--?(?:watch|hot|reload)\b.*|watch)$/
/** Data that a program is given, and what its own script has built. */
const NO_SOURCE = /(?:^|\/)(?:dist|build)\/|\.(?!(?:[cm]?[jt]sx?|py)$)\w+$/
const IMPORT = /\b(?:from|import|require)\s*(?:\(\s*)?(["'`])(\.{1,2}\/[^"'`]+)\1/g
const ENDINGS = ['', '.js', '.ts', '.mjs', '.cjs', '.json', '/index.js', '/index.ts']
const MAX_SOURCES = 500
const MAX_SOURCE_BYTES = 1024 * 1024

/** What a game is started from, besides its settings. A running one must be started again when it changes. */
export interface StartedCode {
  /** The packages that it declares. */
  packages: string
  arePackagesInstalled: boolean
  server: GameServer
}

export async function readStartedCode(
  { workspacePath, previewCommand = '' }: Pick<ProjectRecord, 'workspacePath' | 'previewCommand'>,
  { mode, absolutePath, script = '' }: Pick<PreviewWorkspace, 'absolutePath' | 'script'> & { mode: string },
): Promise<StartedCode> {
  const none = { packages: '', arePackagesInstalled: true }
  if (mode === 'command') {
    const server = await readGameServer(absolutePath, previewCommand)
    const isToldPort = previewCommand.includes('{port}')
    return { ...none, server: isToldPort ? { ...server, printsAddress: false, hasCompany: false } : server }
  }
  if (mode !== 'script') return { ...none, server: NO_SERVER }
  const folder = await previewDependencyDirectory(await realpath(workspacePath), absolutePath)
  const { declared, areInstalled } = await declaredPackages(folder)
  return {
    packages: declared,
    arePackagesInstalled: areInstalled,
    server: await readGameServer(absolutePath, script),
  }
}

/** Reads what a command starts in a folder, also through other scripts of its package. */
async function readGameServer(folder: string, command: string): Promise<GameServer> {
  const manifest = await readProjectText(join(folder, 'package.json')).then(JSON.parse, () => ({}))
  const scripts = isRecord(manifest) && isRecord(manifest.scripts) ? manifest.scripts : {}
  const programs = startedPrograms(command, scripts)
  const sources = new Map<string, string>()
  const own = programs.filter(([name = '']) => INTERPRETER.test(name))
  for (const [, ...options] of own) {
    if (options.some((option) => WATCHES_ITSELF.test(option))) continue
    for (const option of options)
      if (!NO_SOURCE.test(option)) await readSources(join(folder, option), sources)
  }
  // Data that the server itself may write, such as scores, isn't what somebody changed.
  const writesFiles = [...sources.values()].some((text) => /\b(?:writeFile|createWriteStream)/.test(text))
  const written = [...sources].filter(([path]) => !writesFiles || !path.endsWith('.json'))
  const code = createHash('sha256').update(JSON.stringify(written)).digest('hex')
  const lines = programs.map((words) => words.join(' '))
  if (lines.some(isDevTool))
    return { code, printsAddress: !endsInDevTool(command), hasCompany: own.length > 0 }
  const isFileServer = lines.some(isPlainFileServer)
  const kind = isFileServer ? 'files' : own.length > 0 ? 'program' : undefined
  return { ...NO_SERVER, code, ...(kind && { kind }) }
}

/** Collects a file and what it imports by relative paths. */
async function readSources(path: string, sources: Map<string, string>): Promise<void> {
  const candidates = [...ENDINGS.map((ending) => path + ending), path.replace(/\.js$/, '.ts')]
  for (const file of candidates) {
    if (sources.has(file)) return
    if (sources.size >= MAX_SOURCES) return
    const bytes = await readFileBounded(file, MAX_SOURCE_BYTES).catch(() => undefined) // most candidates don't exist
    if (!bytes) continue
    const text = bytes.toString()
    sources.set(file, text)
    for (const [, , imported] of text.matchAll(IMPORT))
      await readSources(join(dirname(file), imported!), sources)
    return
  }
}
