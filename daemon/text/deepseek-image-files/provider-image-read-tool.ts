import { createReadToolDefinition, type SettingsManager } from '@earendil-works/pi-coding-agent'
import { isDeepSeekFileModel } from './file-models.ts'

/**
 * The agent's tool for reading files: a model that gets its images as uploaded files sees them whole.
 * Loads the agent framework, so import this module only where an agent session is built.
 */
export function createProviderImageReadTool(
  workspace: string,
  settings: Pick<SettingsManager, 'getImageAutoResize'>,
) {
  const resizing = createReadToolDefinition(workspace, { autoResizeImages: true })
  const original = createReadToolDefinition(workspace, { autoResizeImages: false })
  return {
    ...resizing,
    execute(...call: Parameters<typeof resizing.execute>) {
      const [, , , , context] = call
      const isResized = !isDeepSeekFileModel(context.model) && settings.getImageAutoResize()
      return (isResized ? resizing : original).execute(...call)
    },
  }
}
