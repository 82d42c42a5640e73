/*
 * Finds the executable to start for an agent runtime. `resolveBinary` gathers candidate paths from
 * a configured path or from the search folders, drops those that are not usable files, and merges
 * those that lead to the same real file. Tools are run for their version only when several copies
 * remain. An instance shares three things between calls: the versions, the login shell's path and
 * the Store folders of Codex. A recheck renews the login path and the runtime's versions before
 * the search starts, since the search reads both.
 */
import { access, constants, readdir, realpath, stat } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import type { BinarySource } from '#shared/agent/agent-runtimes-api.ts'
import { readLoginShellPath } from '../../core/processes/login-shell.ts'
import { agentRuntimeDefinition, compareVersions, type AgentRuntimeDefinition } from '../definitions.ts'
import { npmShimTarget } from '../processes/npm-shim.ts'
import {
  agentEnvironment,
  commonBinaryDirectories,
  pathFolders,
  pathVariable,
  type Host,
} from './environment.ts'
import { probeVersion } from './probes.ts'
import {
  isCodexNpmShim,
  isUnusableScript,
  readWindowsStorePackageRoots,
  windowsNpmCodexCandidates,
  windowsNpmOpenCodeCandidates,
} from './windows.ts'

const VERSION_TTL_MS = 5 * 60_000
/**
 * The 129th entry pushes out the one that was inserted first.
 */
const MAX_CACHED_VERSIONS = 128
/** For the first read: nvm and the like take seconds, most of all while the computer starts. */
const FIRST_SHELL_TIMEOUT = 15_000
const EMPTY_TTL_MS = 60_000

interface Candidate {
  path: string
  source: BinarySource
}

export interface ResolvedBinary extends Candidate {
  /** With links resolved. `path` is what is started. */
  realPath: string
  /** Changes when the tool is updated. */
  signature: string
}

/** Finds each agent's newest copy: copies pile up, and an old one lacks models that the account already has. */
export class BinaryDiscovery {
  readonly host: Host
  /**
   * Keyed by runtime and signature, so an updated tool gets a new key. The promise is stored
   * rather than its result, which lets simultaneous callers share one run of the tool.
   */
  readonly #versions = new Map<string, { at: number; version: Promise<string | undefined> }>()
  readonly #loginPath = keptRead((isFirst) =>
    readLoginShellPath(this.host.home, this.host.environment, isFirst ? FIRST_SHELL_TIMEOUT : undefined),
  )
  /**
   * An empty list is turned into `undefined`, the value that `keptRead` treats as nothing found:
   * it is then retried after a minute and does not replace folders found earlier.
   */
  readonly #codexStoreRoots = keptRead(async () => {
    const roots = await readWindowsStorePackageRoots(this.host, 'OpenAI.Codex_')
    return roots.length > 0 ? roots : undefined
  })

  constructor(host: Host) {
    this.host = host
  }

  /**
   * Resolves to `undefined` when no candidate is usable. A configured path replaces the search, so
   * if it fails there is no fallback to other copies.
   */
  async resolveBinary(
    runtime: string,
    configuredPath?: string,
    recheck = false,
  ): Promise<ResolvedBinary | undefined> {
    if (configuredPath && isUnusableScript(this.host, runtime, configuredPath)) return undefined
    if (recheck) {
      await this.loginShellPath(true)
      for (const key of this.#versions.keys()) if (key.startsWith(`${runtime}:`)) this.#versions.delete(key)
    }
    const definition = agentRuntimeDefinition(runtime)
    const candidates = configuredPath
      ? withSource('manual', await this.#configuredPaths(runtime, configuredPath))
      : await this.#searchCandidates(definition, recheck)
    const usable = await Promise.all(candidates.map((candidate) => this.#check(candidate)))
    // The order of the candidates survives both steps, and it decides which path stands for a file
    // found twice and who wins a tie.
    const copies = firstOfEach(
      usable.filter((copy) => copy !== undefined),
      ({ realPath }) => realPath,
    )
    return copies.length > 1 ? this.#newest(runtime, copies) : copies[0]
  }

  /**
   * Windows and a confined search have no login path, and the shell is not started for them even
   * on a recheck.
   */
  async loginShellPath(recheck = false): Promise<string | undefined> {
    return this.host.platform === 'win32' || this.#isConfined ? undefined : this.#loginPath(recheck)
  }

  /** The environment of a tool on its System default account. */
  async environment(runtime: string, binaryPath: string): Promise<Record<string, string>> {
    return agentEnvironment(this.host, { runtime, binaryPath, loginPath: await this.loginShellPath() })
  }

  /** Only the folders of `BRIVALTO_AGENT_PATH` may be searched. */
  get #isConfined() {
    // Being defined is what counts, whatever the value.
    return this.host.environment.BRIVALTO_AGENT_PATH !== undefined
  }

  async #configuredPaths(runtime: string, path: string) {
    if (runtime === 'codex-cli' && isCodexNpmShim(this.host, path)) {
      const shim = await stat(path).catch(() => undefined)
      return shim?.isFile() ? windowsNpmCodexCandidates(dirname(path)) : []
    }
    // A shim that runs a program without further arguments is replaced by that program. If it
    // passes arguments, such as a script for an interpreter, the shim itself stays the path to
    // start.
    const target = runtime === 'opencode-cli' ? npmShimTarget(path, this.host.environment) : undefined
    return [target?.args.length === 0 ? target.file : path]
  }

  async #searchCandidates({ id, binaries, bundledPaths }: AgentRuntimeDefinition, recheck: boolean) {
    const { platform, home } = this.host
    const folders = await this.#searchFolders()
    const inFolders = (paths: (folder: string) => string[]) =>
      folders.flatMap(({ path, source }) => withSource(source, paths(path)))
    // The folder varies slowest, then the name, then the ending, so an earlier folder goes before
    // a later one whichever ending matches.
    const named = (...endings: string[]) =>
      inFolders((folder) => binaries.flatMap((name) => endings.map((ending) => join(folder, name + ending))))

    if (platform !== 'win32') {
      const bundled = this.#isConfined ? [] : (bundledPaths?.[platform] ?? [])
      const atHome = (path: string) => (path.startsWith('~/') ? join(home, path.slice(2)) : path)
      return [...named(''), ...bundled.map(({ path, source }) => ({ path: atHome(path), source }))]
    }
    if (id === 'opencode-cli') return [...named('.exe'), ...inFolders(windowsNpmOpenCodeCandidates)]
    if (id !== 'codex-cli') return named('.exe', '.cmd')
    // Applications lie outside the permitted folders, so a confined search must not read the
    // registry or list their releases.
    const inApplication = this.#isConfined ? [] : await this.#windowsCodexApplication(recheck)
    return [
      ...named('.exe'),
      ...inFolders(windowsNpmCodexCandidates),
      ...withSource('codex-app', inApplication),
    ]
  }

  async #searchFolders(): Promise<Candidate[]> {
    const { host } = this
    const { environment } = host
    const folders = this.#isConfined
      ? withSource('path', pathFolders(host, environment.BRIVALTO_AGENT_PATH))
      : [
          ...withSource('path', pathFolders(host, environment[pathVariable(environment)])),
          ...withSource('login-shell', pathFolders(host, await this.loginShellPath())),
          ...withSource('common-directory', commonBinaryDirectories(host)),
        ]
    // A tool starts in the project's folder, where a relative path would name a file of the project.
    return firstOfEach(
      folders.filter(({ path }) => isAbsolute(path)),
      ({ path }) => path,
    )
  }

  /**
   * The paths are only guesses: a stray file among the releases gives one that does not exist,
   * which `#check` drops later. A missing folder counts as no releases.
   */
  async #windowsCodexApplication(recheck: boolean) {
    const { LOCALAPPDATA } = this.host.environment
    const releases = LOCALAPPDATA
      ? await readdir(join(LOCALAPPDATA, 'OpenAI/Codex/bin'), { withFileTypes: true }).catch(() => [])
      : []
    return [
      ...releases.map(({ parentPath, name }) => join(parentPath, name, 'codex.exe')),
      ...((await this.#codexStoreRoots(recheck)) ?? []).map((root) => join(root, 'app/resources/codex.exe')),
    ]
  }

  async #check(candidate: Candidate): Promise<ResolvedBinary | undefined> {
    const { path } = candidate
    try {
      await access(path, this.host.platform === 'win32' ? constants.F_OK : constants.X_OK)
      // An update leaves a shim untouched and replaces what it runs.
      const target = /\.cmd$/i.test(path)
        ? npmShimTarget(path, this.host.environment)
        : { file: path, args: [] }
      // When a shim hands a script to an interpreter, the first argument is that script. Its size
      // and time go into the signature, because the interpreter stays the same when the tool is
      // updated.
      const status = target && (await stat(target.args[0] ?? target.file))
      if (!status?.isFile()) return undefined
      return {
        ...candidate,
        realPath: await realpath(path),
        signature: `${path}:${status.size}:${status.mtimeMs}`,
      }
    } catch {
      return undefined
    }
  }

  /** A readable version beats an unreadable one, and a tie goes to the earlier copy. */
  async #newest(runtime: string, copies: ResolvedBinary[]) {
    const versioned = await Promise.all(
      copies.map(async (copy) => ({ copy, version: await this.#cachedVersion(runtime, copy) })),
    )
    // With 1.9.0, 1.10.0, 1.10.0 and an unreadable version, the second copy replaces the first,
    // and neither the tie nor the missing version replaces it. If none is readable, the first copy
    // stays.
    return versioned.reduce((best, next) =>
      next.version && (!best.version || compareVersions(next.version, best.version) > 0) ? next : best,
    ).copy
  }

  async #cachedVersion(runtime: string, { path, signature }: ResolvedBinary) {
    const key = `${runtime}:${signature}`
    const cached = this.#versions.get(key)
    if (cached && Date.now() - cached.at < VERSION_TTL_MS) return cached.version

    const env = agentEnvironment(this.host, { runtime, binaryPath: path })
    const entry = { at: Date.now(), version: probeVersion(path, runtime, env).catch(() => undefined) }
    this.#versions.set(key, entry)
    if (this.#versions.size > MAX_CACHED_VERSIONS) this.#versions.delete(this.#versions.keys().next().value!)
    const version = await entry.version
    // A recheck may have removed this entry during the wait and another call may have stored a new
    // one, so only the same entry is deleted. Failures are not cached, and the next call tries
    // again.
    if (!version && this.#versions.get(key) === entry) this.#versions.delete(key)
    return version
  }
}

/** Keeps a read's result until a recheck finds another, and an empty one for a minute. Callers share a read under way. */
function keptRead<T>(read: (isFirst: boolean) => Promise<T | undefined>) {
  let kept: { result: T | undefined; until: number } | undefined
  let reading: Promise<T | undefined> | undefined
  return async (recheck: boolean) => {
    // While a read is under way its outcome is awaited, even by callers that could use the kept
    // result.
    if (kept && Date.now() < kept.until && !recheck && !reading) return kept.result
    reading ??= read(!kept).finally(() => (reading = undefined))
    // A read that finds nothing falls back to the earlier result. One that rejects leaves `kept`
    // unchanged, and `reading` is cleared either way, so the next call can start afresh.
    const result = (await reading) ?? kept?.result
    kept = { result, until: result === undefined ? Date.now() + EMPTY_TTL_MS : Infinity }
    return result
  }
}

function withSource(source: BinarySource, paths: string[]): Candidate[] {
  return paths.map((path) => ({ path, source }))
}

function firstOfEach<T>(items: T[], key: (item: T) => string): T[] {
  // `Map.groupBy` orders its groups by first appearance, so the result keeps the order of the
  // input.
  return [...Map.groupBy(items, key).values()].map(([first]) => first!)
}
