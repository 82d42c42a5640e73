import type { ExtensionFactory, ToolDefinition } from '@earendil-works/pi-coding-agent'
import { projectProcessEnvironment } from '../../core/processes/project-environment.ts'

interface ShellSettings {
  getShellPath(): string | undefined
  getShellCommandPrefix(): string | undefined
}

/** Tools that stand in for the framework's own of the same names. */
export async function fileTools(workspacePath: string, settings: ShellSettings): Promise<ToolDefinition[]> {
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
  return [createTrackedWriteTool(workspacePath), createExactEditTool(workspacePath), bash] as ToolDefinition[]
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
