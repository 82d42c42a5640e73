/*
 * Exercises the search for agent executables and the probes for sign-in and models, with scripts
 * and fake command-line tools in temporary folders instead of installed agents. The discovery
 * cases lay out a home folder, wrap it in a `Host` and compare which path and source come back;
 * call records that the fakes leave behind show what was started and how often. The probe cases
 * mostly feed canned answers to a fake tool and compare what is kept or refused. `CODER` must be
 * registered before a test resolves it, which happens once while the module loads.
 */
import { chmod, readFile, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { installFakeCli, type CliBehaviour } from '../../../tests/outside-agents/fake-cli.ts'
import { isProcessRunning } from '../../../tests/support/processes.ts'
import { folderWith, temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { runProgram } from '../../core/processes/run-program.ts'
import { setPluginAgentDefinitions } from '../definitions.ts'
import { DRIVERS } from '../drivers.ts'
import { agentEnvironment, type Host } from './environment.ts'
import { BinaryDiscovery } from './index.ts'
import { probeModels } from './model-probes.ts'
import { probeAuth } from './probes.ts'
import { readWindowsStorePackageRoots, windowsNpmCodexCandidates } from './windows.ts'

// A search without BRIVALTO_AGENT_PATH also looks in fixed folders, so it must be for a name that no machine has.
const CODER = {
  id: 'agent.acme.tools.coder',
  name: 'Coder',
  binaries: ['brivalto-test-coder'],
  versionArgs: ['--version'],
}
setPluginAgentDefinitions([CODER])

const host = (home: string, environment: Host['environment'], platform: NodeJS.Platform = 'linux') => ({
  home,
  environment,
  platform,
})

/**
 * The fake shell adds one `x` line to `asked` at each start, so that file counts the login-shell
 * reads. It evaluates its second argument with PATH set to `$HOME/$USER`, here the home's `login`
 * folder. `Welcome` and `Bye` are chatter that must not end up in the path.
 */
async function computerWithLoginShell() {
  const home = await folderWith({
    shell: '#!/bin/sh\necho x >> "$HOME/asked"; echo Welcome; PATH="$HOME/$USER"; eval "$2"; echo Bye',
  })
  await chmod(join(home, 'shell'), 0o755)
  const install = (folder: string, version: string) =>
    installFakeCli(join(home, folder, CODER.binaries[0]!), { version })
  return {
    home,
    install,
    environment: { PATH: join(home, 'bin'), SHELL: join(home, 'shell'), USER: 'login' },
  }
}

test('the newest copy wins, and a single installation is never run', async () => {
  const { home, install, environment } = await computerWithLoginShell()
  const discovery = new BinaryDiscovery(host(home, environment))
  const old = await install('bin', '1.9.0')
  // The link makes one file reachable through PATH and through the login shell. Both candidates
  // have the same real path, so they count as a single copy and no version is needed to choose.
  await symlink(join(home, 'bin'), join(home, 'login'))
  expect(await discovery.resolveBinary(CODER.id)).toMatchObject({ path: old.path, source: 'path' })
  expect(old.calls()).toEqual([])

  // Now four copies compete. 1.10.0 beats 1.9.0 only when the parts are compared as numbers, and
  // `.local/bin` wins the tie because it is listed before `.bun/bin`.
  const newer = await install('.local/bin', '1.10.0')
  await install('.bun/bin', '1.10.0')
  await install('.volta/bin', 'unreadable')
  expect(await discovery.resolveBinary(CODER.id)).toMatchObject({
    path: newer.path,
    source: 'common-directory',
  })
  // A repeat must come from what is kept: the old copy has run once for its version, and the shell
  // has started once over all three searches.
  await discovery.resolveBinary(CODER.id)
  expect([old.calls().length, await readFile(join(home, 'asked'), 'utf8')]).toEqual([1, 'x\n'])
})

test('a login shell that tells nothing is asked again after a minute', async () => {
  // Only the clock is faked, so real timers keep running for the child processes.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { home, install, environment } = await computerWithLoginShell()
  const shell = await readFile(environment.SHELL, 'utf8')
  await writeFile(environment.SHELL, '#!/bin/sh\necho x >> "$HOME/asked"')
  const discovery = new BinaryDiscovery(host(home, environment))
  const { path } = await install('login', '1.0.0')
  const find = () => discovery.resolveBinary(CODER.id)
  // The tool sits in `login`, which only the shell can name. The second search falls within the
  // minute and reuses the empty answer, hence a single `x`.
  expect([await find(), await find(), await readFile(join(home, 'asked'), 'utf8')]).toEqual([
    undefined,
    undefined,
    'x\n',
  ])

  await writeFile(environment.SHELL, shell)
  // An empty answer expires when the clock reaches its end, so exactly 60,000 ms is enough.
  vi.advanceTimersByTime(60_000)
  expect(await find()).toMatchObject({ path, source: 'login-shell' })
  // The recheck asks a shell that now fails, and the path found earlier has to survive that.
  await writeFile(environment.SHELL, 'exit 1')
  expect(await discovery.resolveBinary(CODER.id, undefined, true)).toMatchObject({ path })
})

test('BRIVALTO_AGENT_PATH keeps the login shell and every other folder out, but not a configured executable', async () => {
  const { home, install, environment } = await computerWithLoginShell()
  const { path } = await install('login', '1.0.0')
  const confined = new BinaryDiscovery(
    host(home, { ...environment, PATH: join(home, 'login'), BRIVALTO_AGENT_PATH: '' }),
  )
  expect(await confined.resolveBinary(CODER.id, undefined, true)).toBeUndefined()
  expect(await confined.resolveBinary(CODER.id, path)).toMatchObject({ source: 'manual' })
  // The shell creates `asked` on its first start, so a missing file proves that it was not
  // started, even by the recheck.
  await expect(readFile(join(home, 'asked'))).rejects.toThrow('ENOENT')
  expect(await new BinaryDiscovery(host(home, environment)).resolveBinary(CODER.id)).toMatchObject({
    source: 'login-shell',
  })
})

test("Windows' shims lead to their programs, and the registry names Store folders", async () => {
  const codex = windowsNpmCodexCandidates('')[2]!
  const openCode = 'node_modules/@opencode/cli/bin/opencode.exe'
  const root = await folderWith({
    'codex.ps1': '',
    [codex]: '',
    'opencode.cmd': `"%dp0%\\${openCode.replaceAll('/', '\\')}" %*`,
    [openCode]: '',
    'claude.bat': '',
    'reg.exe': `#!/bin/sh\nif [ -z "$3" ]; then printf '%s\\r\\n' 'HKEY_A\\Other_1' 'HKEY_A\\OpenAI.Codex_1'\nelse printf '%s\\r\\n' "$2" '    PackageRootFolder    REG_SZ    C:\\Store Apps\\Codex'; fi`,
  })
  await chmod(join(root, 'reg.exe'), 0o755)
  // The host only claims to be Windows, which switches the separator and the candidates while the
  // files stay in a local folder.
  const windows = host(root, { BRIVALTO_AGENT_PATH: root, PATH: root }, 'win32')
  const found = async (runtime: string, configured?: string) =>
    (
      await new BinaryDiscovery(windows).resolveBinary(runtime, configured && join(root, configured))
    )?.path.slice(root.length + 1)

  // The first of each pair searches the folder and the second starts from a configured shim. Both
  // must end at the program, not at the script.
  expect([await found('codex-cli'), await found('codex-cli', 'codex.ps1')]).toEqual([codex, codex])
  expect([await found('opencode-cli'), await found('opencode-cli', 'opencode.cmd')]).toEqual([
    openCode,
    openCode,
  ])
  // The file exists and would pass the later file check, so the refusal has to come from the
  // script check before it.
  expect(await found('claude-code-cli', 'claude.bat')).toBeUndefined()
  expect(await readWindowsStorePackageRoots(windows, 'OpenAI.Codex_')).toEqual(['C:\\Store Apps\\Codex'])
})

test('a tool inherits only what is on the list', () => {
  // `https_proxy` shows that names are matched without regard to case, and `LC_ALL` that its
  // prefix is enough.
  const kept = {
    https_proxy: '',
    LC_ALL: 'C',
    GIT_CEILING_DIRECTORIES: '/data',
    CLAUDE_CODE_OAUTH_TOKEN: 'made-up',
    CLAUDE_CODE_GIT_BASH_PATH: 'D:\\Git\\bin\\bash.exe',
  }
  const dropped = {
    ANTHROPIC_API_KEY: 'made-up',
    CLAUDE_CONFIG_DIR: '/other',
    BRIVALTO_DAEMON_TOKEN: 'made-up',
  }
  // `/tools` leads as the tool's own folder, then come `/login` and `/bin` from the login path.
  // The inherited `/bin::/tools` adds nothing: both folders are repeats, and the gap between the
  // colons is dropped.
  const tool = { runtime: 'claude-code-cli', binaryPath: '/tools/claude', loginPath: '/login:/bin' }
  expect(agentEnvironment(host('/home', { ...kept, ...dropped, Path: '/bin::/tools' }), tool)).toEqual({
    ...kept,
    Path: expect.stringMatching(/^\/tools:\/login:\/bin:\/home\/\.local\/bin:/),
    BRIVALTO_EXTERNAL_MCP_DISABLED: '1',
  })
})

test('a time limit kills a program that ignores SIGTERM, with what it started', async () => {
  // The shell ignores SIGTERM, prints the id of its background `sleep` and waits for it. That
  // `sleep` must end too, although it is not the direct child.
  const script = 'trap "" TERM; /bin/sleep 600 & echo $!; wait'
  const { code, stdout } = await runProgram('/bin/sh', ['-c', script], { env: {}, timeoutMs: 500 })
  expect(code).toBe(1)
  await expect.poll(() => isProcessRunning(Number(stdout))).toBe(false)
})

test.each([
  [
    'claude-code-cli',
    '{"loggedIn":true,"authMethod":"claude.ai","email":"a@b.c"}',
    'signed-in subscription a@b.c',
  ],
  ['claude-code-cli', '{"loggedIn":true,"apiProvider":"bedrock"}', 'signed-in provider'],
  ['claude-code-cli', '{"loggedIn":false}', 'signed-out unknown'],
  ['claude-code-cli', 'null', 'unknown unknown'],
  ['codex-cli', 'Not logged in using ChatGPT', 'signed-out unknown'],
  ['codex-cli', 'API key configured', 'signed-in api-key'],
])('%s says %s: %s', async (runtime, status, auth) => {
  const { path } = await installFakeCli(join(await temporaryFolder(), 'tool'), { status })
  // The values are joined in the order of the object's keys. `Not logged in using ChatGPT` is the
  // tricky input, as it contains `logged in`.
  expect(Object.values(await probeAuth(path, runtime, {})).join(' ')).toBe(auth)
})

/**
 * A failing probe rejects before `cli` is returned, so only a successful one lets a test inspect
 * the calls.
 */
async function probe(runtime: string, behaviour: CliBehaviour) {
  const privateDirectory = await temporaryFolder()
  const cli = await installFakeCli(join(privateDirectory, 'tool'), behaviour)
  return {
    ...(await probeModels(DRIVERS, runtime, { binaryPath: cli.path, env: {}, privateDirectory })),
    cli,
  }
}

test("Codex's catalog is read page by page, with the account and its limits", async () => {
  const efforts = ['low', 'high', 'low'].map((reasoningEffort) => ({ reasoningEffort }))
  // The first page holds nothing usable, so finding `sol` shows that cursor `2` was followed.
  // `primary` has no percentage and is left out, and 130 percent is cut to 100.
  const { cli, ...probed } = await probe('codex-cli', {
    answers: {
      'model/list': { data: [{ id: 'secret', hidden: true }, null], nextCursor: '2' },
      'model/list 2': {
        data: [
          {
            id: 'sol',
            displayName: 'Sol',
            supportedReasoningEfforts: efforts,
            serviceTiers: [{ id: 'priority' }],
          },
        ],
      },
      'account/read': { account: { email: 'a@b.c' } },
      'account/rateLimits/read': {
        rateLimits: { primary: {}, secondary: { usedPercent: 130, resetsAt: 'soon' } },
      },
    },
  })
  expect(probed).toMatchObject({
    models: [
      {
        id: 'sol',
        name: 'Sol',
        providerName: 'Codex',
        nativeReasoningLevels: ['low', 'high'],
        fastMode: true,
      },
    ],
    account: 'a@b.c',
    limits: [{ id: 'codex/secondary', usedPercent: 100 }],
  })
  const [thread] = cli.calls('thread/start')
  expect(thread!.params).toMatchObject({ config: { notify: [], 'mcp_servers.docs.enabled': false } })
  // There is no polling here, because the probe must not settle before the server has stopped.
  expect(isProcessRunning(thread!.pid)).toBe(false)
})

test('Claude Code is asked for its list only when "initialize" brings none', async () => {
  const opus = { value: 'opus', displayName: 'Opus', supportsEffort: true, supportedEffortLevels: ['max'] }
  const older = await probe('claude-code-cli', { answers: { initialize: { models: [opus] } } })
  expect([older.models, older.cli.calls('list_models')]).toMatchObject([
    [{ id: 'opus', nativeReasoningLevels: ['max'] }],
    [],
  ])
  expect((await probe('claude-code-cli', {})).models).toMatchObject([{ id: 'sonnet' }])
})

test.each([
  [
    'codex-cli',
    { answers: { 'model/list': { nextCursor: '2' }, 'model/list 2': { nextCursor: '2' } } },
    /^Codex returned a repeated/,
  ],
  [
    'codex-cli',
    { answers: { 'thread/start': { thread: { id: 'a' } } } },
    /^Local CLI compatibility: Codex did not activate its :read-only/,
  ],
  [
    'claude-code-cli',
    { crash: "error: unknown option '--verbose'" },
    /^Local CLI compatibility: Claude Code: error: unknown/,
  ],
])('%s fails its model probe: %j', async (runtime, behaviour, message) => {
  // The patterns are anchored at the start, so they also tell which failures carry the
  // compatibility prefix and which do not.
  await expect(probe(runtime, behaviour)).rejects.toThrow(message)
})

test("only the usable models of OpenCode's catalog are kept, without their keys", async () => {
  const usable = {
    id: 'one',
    providerID: 'acme',
    enabled: true,
    capabilities: { tools: true },
    apiKey: 'made-up',
  }
  // Only the first entry passes: the second is deprecated and the third does not report tool
  // support.
  const catalog = [
    { ...usable, variants: [{ id: 'high' }], limit: { context: 9 } },
    { ...usable, status: 'deprecated' },
    { ...usable, capabilities: {} },
  ]
  const target = { binaryPath: '', env: {}, privateDirectory: '' }
  const { models } = await probeModels(
    { ...DRIVERS, openCodeCatalog: async () => catalog },
    'opencode-cli',
    target,
  )
  // `toEqual` rejects extra properties, so an `apiKey` that slipped through would fail here. The
  // name falls back to the id because the entry has none.
  expect(models).toEqual([
    {
      provider: 'opencode-cli',
      providerName: 'OpenCode',
      id: 'acme/one',
      name: 'one',
      reasoningLevels: [],
      nativeReasoningLevels: ['high'],
      contextWindow: 9,
    },
  ])
})
