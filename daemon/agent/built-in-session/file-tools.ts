import { resolve } from 'node:path'
import type { ExtensionFactory, ToolDefinition } from '@earendil-works/pi-coding-agent'
import { projectProcessEnvironment } from '../../core/processes/project-environment.ts'
import { fileRevision, type SeenFiles } from '../../history/seen-files.ts'

interface ShellSettings {
  getShellPath(): string | undefined
  getShellCommandPrefix(): string | undefined
}

/** Tools that stand in for the framework's own of the same names. */
export async function fileTools(
  workspacePath: string,
  settings: ShellSettings,
  seen: SeenFiles,
): Promise<ToolDefinition[]> {
  const [{ createBashToolDefinition }, { createTrackedWriteTool }, { createExactEditTool }] =
    await Promise.all([
      import('@earendil-works/pi-coding-agent'),
      import('../../history/tracked-write-tool.ts'),
      import('./edit-tool.ts'),
    ])
  const bash = createBashToolDefinition(workspacePath, {
    shellPath: settings.getShellPath(),
    commandPrefix: settings.getShellCommandPrefix(),
    spawnHook: (run) => ({ ...run, env: projectProcessEnvironment(run.env) }),
  })
  return [
    createTrackedWriteTool(workspacePath, seen),
    createExactEditTool(workspacePath, seen),
    bash,
  ] as ToolDefinition[]
}

/** Notes what the agent has read, whichever tool of that name the session has. */
export function noteReads(workspacePath: string, seen: SeenFiles): ExtensionFactory {
  return (agent) => {
    const revisions = new Map<string, string | undefined>()
    const pathOf = (input: object) => resolve(workspacePath, 'path' in input ? String(input.path) : '')
    agent.on('tool_call', async ({ toolName, toolCallId, input }) => {
      if (toolName === 'read') revisions.set(toolCallId, await fileRevision(pathOf(input)))
    })
    agent.on('tool_result', ({ toolName, toolCallId, input, isError }) => {
      if (toolName === 'read' && !isError) seen.set(pathOf(input), revisions.get(toolCallId))
      revisions.delete(toolCallId)
    })
  }
}

const PATH_TOOLS = new Set(['read', 'write', 'edit', 'ls', 'grep', 'find'])

/** The framework drops an "@" at the start of a path, and would use another folder than the one named. */
export const literalPaths: ExtensionFactory = (agent) => {
  agent.on('tool_call', ({ toolName, input }) => {
    if (!PATH_TOOLS.has(toolName) || !('path' in input)) return
    const { path } = input
    if (typeof path === 'string' && path.startsWith('@')) Object.assign(input, { path: `./${path}` })
  })
}
