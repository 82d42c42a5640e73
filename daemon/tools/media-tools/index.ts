/*
 * Assembles the media tools of one project from the shared services and gives them a common
 * treatment of waits that were cut short. The generating tools share one context, while the
 * editing tools get the project and services directly. Each finished tool is then wrapped, so a
 * `StillGenerating` error from any of them reaches the agent as an ordinary text result.
 */
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { MediaTools } from '../../media/local/media-tools.ts'
import type { ProjectManager } from '../../projects/project-manager/index.ts'
import type { ToolRunner } from '../runner/index.ts'
import { textResult, type ToolDefinition } from '../tool-definition.ts'
import type { AgentMediaModels } from './agent-media-models.ts'
import { generateAudioTool } from './audio-tool.ts'
import { StillGenerating, type GenerationCanvas } from './canvas-run.ts'
import { mediaEditingTools } from './editing-tools.ts'
import { imageTools } from './image-tools.ts'
import { inspectMediaModelsTool } from './inspect-tool.ts'
import { generationContext } from './make-media.ts'
import { model3DTools } from './model3d-tools.ts'
import { generateVideoTool } from './video-tool.ts'

export interface MediaToolServices {
  runner: ToolRunner
  /**
   * Narrowed to the two methods that add files, so a tool can't reach the rest of the project
   * manager through its services.
   */
  projects: Pick<ProjectManager, 'addMedia' | 'addGeneratedAsset'>
  local: MediaTools
  models: AgentMediaModels
  canvas: GenerationCanvas
}

/** The tools that make and edit media, in the order in which the agent reads them. */
export function mediaTools(
  project: ProjectRecord,
  services: MediaToolServices,
  { hasAssetSearch }: { hasAssetSearch: boolean },
): ToolDefinition[] {
  const context = generationContext(project, services, hasAssetSearch)
  const tools = [
    inspectMediaModelsTool(services.models),
    ...imageTools(context),
    ...model3DTools(context),
    generateVideoTool(context),
    ...mediaEditingTools(project, services),
    generateAudioTool(context),
  ]
  return tools.map(answerWhatStillComes)
}

/** Not as an error, which the agent would take for a generation that it must order again. */
function answerWhatStillComes(tool: ToolDefinition): ToolDefinition {
  return {
    ...tool,
    execute: (...call) =>
      tool.execute(...call).catch((error: unknown) => {
        // Only this class is turned into an answer, with its message as the text. Other errors, a
        // plain abort included, are passed on unchanged.
        if (error instanceof StillGenerating) return textResult(error.message)
        throw error
      }),
  }
}
