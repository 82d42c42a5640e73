import { join } from 'node:path'
import type { SettingsManager } from '@earendil-works/pi-coding-agent'
import { readFileBounded } from '../core/files/bounded-read.ts'

const MAX_SETTINGS_BYTES = 1024 * 1024

/**
 * The agent framework's settings for a project, for reading only. The framework itself would read the project's file
 * synchronously, and a link to a device there would block the service for good.
 */
export async function projectAgentSettings(
  workspace: string,
  agentDirectory: string,
): Promise<SettingsManager> {
  const { CONFIG_DIR_NAME, SettingsManager } = await import('@earendil-works/pi-coding-agent')
  const file = join(workspace, CONFIG_DIR_NAME, 'settings.json')
  const project = await readFileBounded(file, MAX_SETTINGS_BYTES).then(String, () => undefined)
  const own = SettingsManager.create(workspace, agentDirectory, { projectTrusted: false })
  const global = JSON.stringify(own.getGlobalSettings())
  return SettingsManager.fromStorage({
    withLock: (scope, read) => void read(scope === 'global' ? global : project),
  })
}
