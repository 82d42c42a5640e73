import { errorMessage } from '#shared/core/error-message.ts'
import { textStart } from '#shared/core/text-start.ts'
import type { ManifestTool } from '#shared/plugins/manifest/contributions-schema.ts'
import { agentToolName } from '#shared/plugins/manifest/index.ts'
import { localizePluginString, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { textResult, type ToolDefinition } from '../../../tools/tool-definition.ts'
import type { PluginServices } from '../plugin-services.ts'
import { callTool } from './calls.ts'
import { schemaProblems, toolSchema } from './schema-check.ts'

/** The most of a result's text that reaches the model. */
export const TOOL_TEXT_MAX_CHARS = 100_000

interface ToolOptions {
  /** Names each tool as its manifest does, for the plugin's own assistant. */
  localNames?: boolean
  /** The current turn's id. Without it, a call passes its own id. */
  turn?: () => string | undefined
}

/** The tools of a project's active plugins, in one shape for every kind of agent. */
export async function agentTools(services: PluginServices, folder: string, options: ToolOptions = {}) {
  const entries = await services.activeForSession(folder)
  return entries.flatMap((entry) => entryTools(services, entry, folder, options))
}

export function entryTools(
  services: PluginServices,
  entry: PluginIndexEntry,
  folder: string,
  { localNames, turn }: ToolOptions = {},
): ToolDefinition[] {
  const { contributes, entrypoints } = entry.manifest
  const tools = contributes?.tools?.filter(({ panel }) => panel || entrypoints?.native) ?? []
  return tools.map((tool) => {
    const name = localNames ? tool.name : agentToolName(entry.id, tool.name)
    const details = { plugin: entry.id, tool: tool.name }
    const execute: ToolDefinition['execute'] = async (callId, input, signal, onUpdate) => {
      const onProgress = (progress: string, url?: string) =>
        onUpdate?.(
          textResult(url ? `${progress}\n${url}` : progress, { ...details, progress, ...(url && { url }) }),
        )
      const call = { folder, input, signal, onProgress, turn: turn?.() ?? callId }
      const result = await callTool(services, entry, tool.name, call)
      const answer = textResult(resultText(result), details)
      return tool.output
        ? { ...answer, structuredContent: result as typeof answer.structuredContent }
        : answer
    }
    try {
      return { name, ...describe(entry, tool), execute }
    } catch (error) {
      return { name, ...unavailable(entry, tool, errorMessage(error)) }
    }
  })
}

function describe(entry: PluginIndexEntry, tool: ManifestTool): Omit<ToolDefinition, 'name' | 'execute'> {
  const parameters = toolSchema(entry, tool.input)
  return {
    label: `${localizePluginString(entry, entry.manifest.displayName, 'en')}: ${tool.name}`,
    description: localizePluginString(entry, tool.description, 'en'),
    parameters,
    ...(tool.output && { outputSchema: toolSchema(entry, tool.output) }),
    namespace: { name: entry.id.replace('/', '__') },
    // Agents validate the input themselves, without a time limit. This runs first and throws if that wouldn't end.
    prepareArguments(input) {
      schemaProblems(`${entry.id}:${tool.name}`, parameters, input)
      return input
    },
  }
}

/** A tool that can't be built still shows, and says why. */
function unavailable({ id }: PluginIndexEntry, { name }: ManifestTool, reason: string) {
  return {
    label: `${id}: ${name}`,
    description: `Unavailable: ${reason}`,
    parameters: { type: 'object', properties: {} },
    execute: () => Promise.reject(new Error(`${id} can't run ${name}: ${reason}`)),
  }
}

function resultText(result: unknown) {
  return cutToolText(typeof result === 'string' ? result : JSON.stringify(result ?? null, null, 2))
}

export function cutToolText(text: string): string {
  if (text.length <= TOOL_TEXT_MAX_CHARS) return text
  return `${textStart(text, TOOL_TEXT_MAX_CHARS)}\n… (cut at ${TOOL_TEXT_MAX_CHARS} characters)`
}
