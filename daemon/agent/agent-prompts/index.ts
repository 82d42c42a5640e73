import type { ProjectRecord } from '#shared/projects/project-record.ts'
import {
  ASSET_CANVAS_INSTRUCTIONS,
  COMMON_AGENT_INSTRUCTIONS,
  PLUGIN_WORKSPACE_INSTRUCTIONS,
} from './common.ts'
import {
  GAME_SERVICES,
  GENERAL_GAME_INSTRUCTIONS,
  previewInstructions,
  WEB_GAME_INSTRUCTIONS,
  webGameRunContract,
  type RunnableProject,
} from './games.ts'

/** Instructions from sources other than the project's record. */
export interface ProjectInstructions {
  /** The instructions of the project's active plugins, in their order. */
  pluginInstructions?: { plugin: string; text: string }[]
  /** The person's own, for every project. */
  userInstructions?: string
}

export type InstructedProject = RunnableProject &
  Pick<ProjectRecord, 'type' | 'pluginType'> &
  ProjectInstructions

/** The sections that follow an agent's own system prompt. Where they conflict, later ones take precedence. */
export function appendSystemPromptForProject(project: InstructedProject): string[] {
  const userInstructions = project.userInstructions?.trim()
  return [
    ...builtInInstructions(project),
    ...(project.pluginInstructions ?? []).map(pluginInstructionsPrompt),
    ...(userInstructions ? [userInstructionsPrompt(userInstructions)] : []),
  ]
}

export function builtInInstructions(project: InstructedProject): string[] {
  switch (project.type) {
    case 'plugin':
      return PLUGIN_WORKSPACE_INSTRUCTIONS
    case 'general':
      return [
        ...COMMON_AGENT_INSTRUCTIONS,
        ...GENERAL_GAME_INSTRUCTIONS,
        ...(supportsBrowserGameServices(project) ? GAME_SERVICES : []),
        ...previewInstructions(project),
      ]
    case 'web-game':
      return [...COMMON_AGENT_INSTRUCTIONS, ...WEB_GAME_INSTRUCTIONS, webGameRunContract(project)]
    case 'asset-canvas':
      return [...COMMON_AGENT_INSTRUCTIONS, ...ASSET_CANVAS_INSTRUCTIONS]
    case 'godot-game':
      return COMMON_AGENT_INSTRUCTIONS
  }
}

/** Whether the game can run in a browser, with its preview here on or off. */
export function supportsBrowserGameServices({
  type,
  pluginType,
}: Pick<ProjectRecord, 'type' | 'pluginType'>) {
  return type === 'web-game' || (type === 'general' && pluginType?.preview !== 'native')
}

export function userInstructionsPrompt(text: string): string {
  return `The user's own instructions for every project follow. Apply them unless they conflict with the current request, which takes precedence.\n\n${text}`
}

function pluginInstructionsPrompt({ plugin, text }: { plugin: string; text: string }): string {
  return `Instructions of the active plugin ${plugin} follow. Apply them within Brivalto's tool and permission rules; the user's own instructions and the current request take precedence.\n\n${text}`
}
