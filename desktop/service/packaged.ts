import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import type { Application } from '../platform/index.ts'

type Environment = Record<string, string | undefined>

/** The non-empty texts of a packaged build's "desktop-config.json". Throws when it can't be read. */
export function readDesktopConfig(resources: string): Record<string, string | undefined> {
  const config: unknown = JSON.parse(readFileSync(join(resources, 'desktop-config.json'), 'utf8'))
  const entries = isRecord(config) ? Object.entries(config) : []
  return Object.fromEntries(
    entries.flatMap(([key, value]) => (value && typeof value === 'string' ? [[key, value]] : [])),
  )
}

/** The process's environment, with the build's addresses where it names none. */
export function packagedEnvironment(inherited: Environment, resources: string): Environment {
  const { gameServiceUrl, cloudApiUrl, publishApiUrl } = readDesktopConfig(resources)
  const environment = { ...inherited }
  const fill = (name: string, alias: string, value: string | undefined) => {
    if (value && environment[name] === undefined && environment[alias] === undefined)
      environment[name] = value
  }
  fill('BRIVALTO_GAME_SERVICE_URL', 'MULTIPLAYER_PUBLISH_SERVER_URL', gameServiceUrl)
  fill('CLOUD_API_URL', 'PUBLISH_API_URL', cloudApiUrl ?? publishApiUrl)
  return environment
}

/** The entry script of the MCP launcher. */
export function launcherEntry({ root, resources }: Application['folders']): string {
  return resources ? join(root, 'dist', 'launcher', 'main.js') : join(root, 'desktop', 'launcher', 'main.mjs')
}

/** Where the service finds its code, its data and what ships with the application. */
export function serviceFolders({ folders, environment }: Application, os: NodeJS.Platform) {
  const { root, resources } = folders
  const common = {
    dataDirectory: folders.data,
    agentDirectory: environment.PI_CODING_AGENT_DIR ?? folders.agent,
    logDirectory: folders.logs,
    externalSkillDirectory: join(resources ?? root, 'integrations', 'skills', 'brivalto-studio'),
  }
  if (!resources) {
    // Without a named folder the service takes the repository's examples, and finds their prepared copies too.
    return {
      ...common,
      daemonEntry: join(root, 'daemon', 'main.mjs'),
      preinstalledPluginsDirectory: join(root, '.runtime', 'preinstalled-plugins'),
    }
  }
  return {
    ...common,
    daemonEntry: join(root, 'dist', 'service', 'main.js'),
    pluginUiDirectory: join(resources, 'plugin-ui'),
    preinstalledPluginsDirectory: join(resources, 'preinstalled-plugins'),
    examplesDirectory: join(resources, 'examples'),
    runtimeBin: join(resources, 'runtime', os === 'win32' ? '' : 'bin'),
  }
}
