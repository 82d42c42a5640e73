import type { DraftRunTarget } from '#shared/plugins/builder/api.ts'
import { manifestHooks } from '#shared/plugins/host/plugin-hooks.ts'
import type { ManifestCommand, ManifestTool } from '#shared/plugins/manifest/contributions-schema.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { PluginServices } from '../plugin-services.ts'
import { checkInput, checkResult, toolSchema } from './schema-check.ts'

export interface CallOptions {
  folder: string
  input?: unknown
  signal?: AbortSignal
  onProgress?: (message: string, url?: string) => void
  /** The id of the turn or tool call that asks. */
  turn?: string
  /** The folder of a web build, for a command that asks for one. */
  build?: string
}

/** Has the page of a tool's panel answer a call. */
export type PageToolRunner = (
  entry: PluginIndexEntry,
  tool: ManifestTool,
  options: CallOptions,
) => Promise<unknown>

/** A command or a draft was asked to run in a way that it can't. */
export class PluginCommandInputError extends Error {
  readonly statusCode = 400
}

/** A package, and how its code is reached. */
interface Callee {
  entry: PluginIndexEntry
  /** What messages call the plugin. */
  name: string
  tool(tool: ManifestTool, input: unknown): Promise<unknown>
  command(command: { id: string; handler: string }, input?: unknown): Promise<unknown>
}

/** `entry` is the version that the caller resolved: the gate refuses once the project uses another. */
export function callTool(
  services: PluginServices,
  entry: PluginIndexEntry,
  tool: string,
  options: CallOptions,
) {
  return checkedCall(installed(services, entry, options), tool, options.input)
}

export function runCommand(
  services: PluginServices,
  entry: PluginIndexEntry,
  command: ManifestCommand,
  options: CallOptions,
) {
  return checkedCommand(installed(services, entry, options), command, options.input)
}

/** Runs a Plugin Builder draft's code with an installed plugin's checks. `callDraft` gets a command's handler name. */
export async function runDraft(
  entry: PluginIndexEntry,
  target: DraftRunTarget,
  { id, input }: { id: string; input?: unknown },
  callDraft: (target: DraftRunTarget, input: unknown) => Promise<unknown>,
): Promise<unknown> {
  const draft: Callee = {
    entry,
    name: id,
    async tool({ name, panel }, checked) {
      if (!panel) return callDraft({ tool: name }, checked)
      throw new PluginCommandInputError(
        `${name} is answered by the draft's panel, not its native code; try it from the panel's preview`,
      )
    },
    command: ({ handler }, checked) => callDraft({ command: handler }, checked),
  }
  if ('tool' in target) return checkedCall(draft, target.tool, input)
  if ('command' in target) {
    const command = entry.manifest.contributes?.commands?.find((declared) => declared.id === target.command)
    if (!command)
      throw new PluginCommandInputError(`${id} does not declare a command named ${target.command}`)
    return checkedCommand(draft, command, input)
  }
  if (!manifestHooks(entry.manifest).some((hook) => hook === target.hook))
    throw new PluginCommandInputError(`${id} doesn't hear ${target.hook}`)
  return callDraft(target, input ?? {})
}

/** Finds "publisher/name:command" among the plugins that are active in a project. */
export async function projectCommand(services: PluginServices, folder: string, id: string) {
  const colon = id.lastIndexOf(':')
  const entry = colon > 0 ? await services.projectPlugin(folder, id.slice(0, colon)) : undefined
  const command = entry?.manifest.contributes?.commands?.find(
    (declared) => declared.id === id.slice(colon + 1),
  )
  return entry && command && { entry, command }
}

function installed(services: PluginServices, entry: PluginIndexEntry, options: CallOptions): Callee {
  const { id, version } = entry
  return {
    entry,
    name: id,
    async tool(tool, input) {
      if (!tool.panel) return services.native.callTool(`${id}:${tool.name}`, { ...options, input, version })
      if (!services.pageTools)
        throw new Error(`${id}'s ${tool.name} runs in its panel, which only the app's window can show`)
      return services.pageTools(entry, tool, { ...options, input })
    },
    command: (command, input) =>
      services.native.runCommand(`${id}:${command.id}`, { ...options, input, version }),
  }
}

async function checkedCall(callee: Callee, name: string, given: unknown) {
  const { entry } = callee
  const tool = entry.manifest.contributes?.tools?.find((declared) => declared.name === name)
  if (!tool) throw new Error(`${callee.name} does not declare a tool named ${name}`)
  const id = `${callee.name}:${name}`
  const input = given ?? {}
  checkInput(id, toolSchema(entry, tool.input), input)
  const result = await callee.tool(tool, input)
  if (tool.output) checkResult(id, toolSchema(entry, tool.output), result)
  return result
}

async function checkedCommand(callee: Callee, { id: commandId, run }: ManifestCommand, given: unknown) {
  const id = `${callee.name}:${commandId}`
  if ('tool' in run) return checkedCall(callee, run.tool, given ?? run.input)
  if (!('native' in run)) throw new PluginCommandInputError(`${id} runs in the app`)
  const command = { id: commandId, handler: run.native }
  if (!run.input) {
    if (given !== undefined) throw new PluginCommandInputError(`${id} takes no input`)
    return callee.command(command)
  }
  const input = given ?? {}
  checkInput(id, toolSchema(callee.entry, run.input), input)
  return callee.command(command, input)
}
