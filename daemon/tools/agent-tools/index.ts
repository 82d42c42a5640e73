/*
 * Assembles the list of tools that one agent gets for one project. An entry is either fixed or
 * spread in from an array that may be empty, so an absent service or an unsuitable project drops a
 * tool without leaving a gap. The conditions are evaluated once, when the list is built. The whole
 * list then passes through reportUnrecognizedArguments.
 */
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { supportsBrowserGameServices } from '../../agent/agent-prompts/index.ts'
import { generateCanvasMediaTool } from '../media-tools/canvas-media-tool.ts'
import { mediaTools, type MediaToolServices } from '../media-tools/index.ts'
import type { ToolDefinition } from '../tool-definition.ts'
import { createWebFetchTool } from '../web/web-fetch.ts'
import { gameSdkSetup, multiplayerTools, type GameSdk, type Multiplayer } from './game-service-tools.ts'
import { createPanelScreenshotTool, type PanelScreenshots } from './panel-screenshots.ts'
import { projectGuide, questionnaire, updatePlan, type AskQuestionnaire } from './plan-tools.ts'
import { forkPlugin, installPlugin, type ForkPlugin, type PluginInstaller } from './plugin-tools.ts'
import { assetTools, webSearch, type AssetSources, type SearchWeb } from './search-tools.ts'
import { reportUnrecognizedArguments } from './unrecognized-arguments.ts'

/** What the tools reach. A tool without its collaborator is left out, or says that it isn't available here. */
export interface AgentToolServices {
  media: MediaToolServices
  /**
   * Without it the questionnaire tool stays in the list and throws when it is called.
   */
  askQuestionnaire?: AskQuestionnaire
  /** Only while web search is on. */
  searchWeb?: SearchWeb
  /**
   * Without it install_plugin is still listed outside plugin projects, and throws when it is
   * called.
   */
  plugins?: PluginInstaller
  /**
   * Without it fork_plugin isn't listed at all.
   */
  forkPlugin?: ForkPlugin
  /**
   * Adds the asset tools and also sets hasAssetSearch for the media tools.
   */
  assets?: AssetSources
  gameSdk?: GameSdk
  /**
   * Has an effect only together with gameSdk, because multiplayerTools needs both.
   */
  multiplayer?: Multiplayer
  /**
   * Ignored in plugin projects, even when given.
   */
  canvasTools?: ToolDefinition[]
  browserUse?: ToolDefinition
  panelScreenshots?: PanelScreenshots
  gameUse?: ToolDefinition
}

/** The application's own tools for an agent that works on a project, in the order in which the agent reads them. */
export function createAgentTools(project: ProjectRecord, services: AgentToolServices): ToolDefinition[] {
  const { askQuestionnaire, searchWeb, plugins, assets, gameSdk, multiplayer, panelScreenshots } = services
  // Gates both uses of the SDK below: when this is undefined, the multiplayer tools drop out along
  // with game_sdk_setup, even if multiplayer was given.
  const sdk = supportsBrowserGameServices(project) ? gameSdk : undefined
  const isPluginProject = project.type === 'plugin'
  return reportUnrecognizedArguments([
    createWebFetchTool(),
    projectGuide,
    ...(services.browserUse ? [services.browserUse] : []),
    ...(panelScreenshots ? [createPanelScreenshotTool(project.id, panelScreenshots)] : []),
    ...(sdk && multiplayer ? multiplayerTools(multiplayer, sdk) : []),
    ...(sdk ? [gameSdkSetup(sdk)] : []),
    questionnaire(askQuestionnaire),
    ...(assets ? assetTools(assets) : []),
    ...(searchWeb ? [webSearch(searchWeb)] : []),
    ...(isPluginProject ? [] : [installPlugin(project.workspacePath, plugins)]),
    ...(isPluginProject || !services.forkPlugin ? [] : [forkPlugin(services.forkPlugin)]),
    updatePlan,
    ...mediaTools(project, services.media, { hasAssetSearch: assets !== undefined }),
    ...(isPluginProject ? [] : (services.canvasTools ?? [])),
    generateCanvasMediaTool(project, services.media),
    ...(services.gameUse ? [services.gameUse] : []),
  ])
}
