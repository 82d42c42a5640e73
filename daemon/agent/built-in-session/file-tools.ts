import { relative, resolve, sep } from 'node:path'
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
    // Nobody could use an editor that git opens here, and it would wait for ever. ":" keeps the text as it is.
    spawnHook: (run) => ({ ...run, env: { ...projectProcessEnvironment(run.env), GIT_EDITOR: ':' } }),
  })
  return [
    createTrackedWriteTool(workspacePath, seen),
    createExactEditTool(workspacePath, seen),
    bash,
  ] as ToolDefinition[]
}

interface FileNotes {
  seen: SeenFiles
  problem: (workspacePath: string, file: string) => Promise<string | undefined>
}

/** Remembers what the agent has read, and tells it at once when the application can't use what it has written. */
export function fileNotes(workspacePath: string, { seen, problem }: FileNotes): ExtensionFactory {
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
    agent.on('tool_result', async ({ toolName, input, isError, content }) => {
      if (isError || (toolName !== 'write' && toolName !== 'edit')) return
      const file = relative(workspacePath, pathOf(input)).split(sep).join('/')
      const text = await problem(workspacePath, file)
      if (text) return { content: [...content, { type: 'text', text: `But it can't be used yet: ${text}` }] }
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
