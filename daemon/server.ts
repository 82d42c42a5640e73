import { delimiter, dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { isLocalDebugEnabled, isLoopbackHostname } from '#shared/core/local-debug.ts'
import type { LauncherCommand } from '#shared/mcp/external-mcp.ts'
import packageInfo from '../package.json' with { type: 'json' }
import { dataFolder } from '../scripts/data-folder.mjs'
import type { App } from './app/index.ts'
import { moveVendorSettings } from './app/vendor-settings.ts'
import { loadEnvironmentFiles, takeAccessToken, type ServiceMode } from './core/environment.ts'
import { createPageServer, listen } from './core/http/loopback.ts'
import { NetworkSettingsService } from './core/network/network-settings.ts'
import { activateNetworkProxy } from './core/network/proxy.ts'
import { requestSystemProxy } from './core/network/system-proxy.ts'
import { stopWhenParentLeaves } from './core/processes/process-lifecycle.ts'
import { acquireProfileOwnership } from './core/profile-lock.ts'
import { KeyProtection, systemCredentialStore } from './core/settings/key-protection.ts'
import { ProcessBrowserDriver } from './game/browser-driver.ts'
import { ProcessPlaytestDriver } from './game/playtest-driver.ts'
import { REVIEWED_VENDOR_RELEASES } from './plugins/vendors/reviewed-releases.ts'

const DEFAULT_PORT = 43_110
const REPEATED_SIGNAL_DELAY = 500
const DEVELOPMENT_ORIGINS = ['http://127.0.0.1:43120', 'http://localhost:43120']

const root = dirname(dirname(fileURLToPath(import.meta.url)))
let app: App | undefined
let isClosing = false

try {
  await start()
} catch (error) {
  if (app) app.server.log.error(error)
  else console.error(error)
  await app?.close().catch((failure) => console.error('Could not close the daemon cleanly', failure))
  process.exit(1)
}

async function start() {
  const mode: ServiceMode = process.argv.includes('--dev') ? 'development' : 'production'
  await loadEnvironmentFiles(root, mode)
  const accessToken = await takeAccessToken(process.env, process.stdin)
  const { env } = process
  const host = env.DAEMON_HOST ?? '127.0.0.1'
  const dataDirectory = dataFolder(root, env)
  // The agent framework and everything it starts look here; without it they would write to the home folder.
  const agentDirectory = resolve(env.PI_CODING_AGENT_DIR ?? join(dataDirectory, 'agent'))
  env.PI_CODING_AGENT_DIR = agentDirectory
  // Git, run for a project without a repository of its own, must not take one that the data folder lies in.
  env.GIT_CEILING_DIRECTORIES = [env.GIT_CEILING_DIRECTORIES, dataDirectory].filter(Boolean).join(delimiter)

  shutDownOn('SIGINT')
  shutDownOn('SIGTERM')
  stopWhenParentLeaves(shutDown, { expected: env.BRIVALTO_PROJECT_PROCESS_IPC === '1' })
  process.on('message', answerShell)

  const releaseProfile = await acquireProfileOwnership([dataDirectory, agentDirectory])
  process.once('exit', releaseProfile)

  const safeMode = env.BRIVALTO_SAFE_MODE === '1'
  const credentialStore = env.BRIVALTO_KEY_STORE === 'file' ? undefined : systemCredentialStore()
  const keyProtection = new KeyProtection(dataDirectory, credentialStore)
  const reviewedReleases = REVIEWED_VENDOR_RELEASES
  const movedVendors = await moveVendorSettings({ dataDirectory, keyProtection, reviewedReleases, safeMode })

  const networkSettings = new NetworkSettingsService(dataDirectory, {
    environment: env,
    initialSystemProxy: env.BRIVALTO_SYSTEM_PROXY,
    resolveSystemProxy: process.connected ? requestSystemProxy : undefined,
  })
  await networkSettings.load()
  await activateNetworkProxy(networkSettings.runtime())

  const allowedOrigins = list(env.BRIVALTO_ALLOWED_ORIGINS)
  // The shell tells its windows this port, and another program could take it before the first page is asked for.
  const pluginUiServer = createPageServer().unref()
  await listen(pluginUiServer, Number(env.BRIVALTO_PLUGIN_UI_PORT ?? 0))
  const { createApp } = await import('./app/index.ts')
  app = createApp({
    version: packageInfo.version,
    root,
    environment: env,
    dataDirectory,
    agentDirectory,
    networkSettings,
    keyProtection,
    movedVendors,
    reviewedReleases,
    accessToken,
    allowedOrigins,
    pluginFrameAncestors:
      env.BRIVALTO_PLUGIN_FRAME_ANCESTORS?.split(',') ??
      (mode === 'development' && allowedOrigins.length === 0 ? DEVELOPMENT_ORIGINS : undefined),
    pluginUiServer,
    pluginUiDirectory: env.BRIVALTO_PLUGIN_UI_DIR ? resolve(env.BRIVALTO_PLUGIN_UI_DIR) : undefined,
    examplesDirectory: env.BRIVALTO_EXAMPLES_DIR ?? join(root, 'resources', 'examples'),
    preparedExamplesDirectory: env.BRIVALTO_EXAMPLES_DIR ? undefined : join(root, '.runtime', 'examples'),
    logDirectory: env.BRIVALTO_LOG_DIR,
    bundledPluginsDirectory: env.BRIVALTO_BUNDLED_PLUGINS_DIR
      ? resolve(env.BRIVALTO_BUNDLED_PLUGINS_DIR)
      : undefined,
    preinstalledPluginsDirectory: preinstalledPluginsDirectory(env),
    pluginIndexUrl: env.BRIVALTO_PLUGIN_INDEX_URL,
    skillIndexUrl: env.BRIVALTO_SKILL_INDEX_URL,
    pluginSafeMode: safeMode,
    gitHub: {
      clientId: env.BRIVALTO_GITHUB_CLIENT_ID,
      ...(env.BRIVALTO_GITHUB_URL && { webAddress: env.BRIVALTO_GITHUB_URL }),
      ...(env.BRIVALTO_GITHUB_API_URL && { apiAddress: env.BRIVALTO_GITHUB_API_URL }),
    },
    ...takeOutsideAgentSettings(env),
    localDebug: isLocalDebugEnabled(
      mode === 'development' && isLoopbackHostname(host),
      env.BRIVALTO_ACCOUNT_URL,
      env.BRIVALTO_ACCOUNT_KEY,
    ),
    playtestDriver: shellServes(env.BRIVALTO_PLAYTEST_IPC) ? new ProcessPlaytestDriver(process) : undefined,
    browserDriver: shellServes(env.BRIVALTO_BROWSER_IPC) ? new ProcessBrowserDriver(process) : undefined,
    logger: true,
    isOffline: env.PI_OFFLINE !== undefined,
  })
  await app.server.listen({ host, port: Number(env.DAEMON_PORT ?? DEFAULT_PORT) })
}

/** What the shell tells of agents outside the application. Removed from the environment, which child processes inherit. */
function takeOutsideAgentSettings(env: NodeJS.ProcessEnv) {
  const { BRIVALTO_EXTERNAL_MCP_LAUNCHER: launcher, BRIVALTO_EXTERNAL_SKILL_DIR: skill } = env
  delete env.BRIVALTO_EXTERNAL_MCP_LAUNCHER
  delete env.BRIVALTO_EXTERNAL_SKILL_DIR
  return {
    externalMcpLauncher: launcher ? (JSON.parse(launcher) as LauncherCommand) : undefined,
    externalSkillDirectory: skill || join(root, 'integrations', 'skills', 'brivalto-studio'),
  }
}

function preinstalledPluginsDirectory(env: NodeJS.ProcessEnv) {
  if (env.BRIVALTO_PREINSTALLED_PLUGINS_DIR) return resolve(env.BRIVALTO_PREINSTALLED_PLUGINS_DIR)
  return env.BRIVALTO_BUNDLED_PLUGINS_DIR ? undefined : join(root, '.runtime', 'preinstalled-plugins')
}

function shellServes(flag: string | undefined) {
  return flag === '1' && process.connected
}

function list(text = '') {
  return text
    .split(',')
    .map((entry) => entry.trim())
    .filter(Boolean)
}

/**
 * A repeated signal ends a close that hangs, but only after a short delay: the terminal and npm both forward one
 * Ctrl+C. The listener stays installed, since some packages exit the process when they are the only listener.
 */
function shutDownOn(signal: 'SIGINT' | 'SIGTERM') {
  let first: number | undefined
  process.on(signal, () => {
    if (first !== undefined && performance.now() - first > REPEATED_SIGNAL_DELAY) process.exit(1)
    first ??= performance.now()
    shutDown()
  })
}

/** Whatever mix of triggers arrives, the services close once. */
function shutDown() {
  if (isClosing) return
  isClosing = true
  Promise.resolve(app?.close()).then(
    () => process.exit(0),
    (error) => {
      console.error('Could not close the daemon cleanly', error)
      process.exit(1)
    },
  )
}

function answerShell(message: unknown) {
  const { channel, id } = message as { channel?: string; id?: number }
  if (channel === 'brivalto:shutdown') shutDown()
  else if (channel === 'brivalto:cancel-editor-shutdown') app?.cancelEditorShutdown()
  else if (channel === 'brivalto:prepare-editor-shutdown') {
    const editor = app?.prepareEditorShutdown()
    process.send?.({ channel: 'brivalto:editor-shutdown-result', id, ...(editor && { editor }) })
  }
}
