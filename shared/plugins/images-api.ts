import type { Bytes } from '#shared/core/route-content.ts'

/** The pictures in installed packages. A plugin id is one parameter, with its "/" encoded. */
export interface PluginImagesApi {
  'GET /plugins/:pluginId/project-types/:typeId/cover': { answer: Bytes }
  'GET /plugin-agents/:agentId/icon': { answer: Bytes }
  'GET /plugin-providers/:providerId/icon': { answer: Bytes }
  'GET /plugins/:pluginId/screenshots/:index': { answer: Bytes }
  'GET /plugins/:pluginId/icon': { answer: Bytes }
}
