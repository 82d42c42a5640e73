import { isUtf8 } from 'node:buffer'
import { access, constants, readFile } from 'node:fs/promises'
import type { ExtensionFactory, ToolDefinition } from '@earendil-works/pi-coding-agent'
import { overwriteFile } from '../../core/files/overwrite-file.ts'
import { projectProcessEnvironment } from '../../core/processes/project-environment.ts'

interface ShellSettings {
  getShellPath(): string | undefined
  getShellCommandPrefix(): string | undefined
}

/** Tools that stand in for the framework's own of the same names. */
export async function fileTools(workspacePath: string, settings: ShellSettings): Promise<ToolDefinition[]> {
  const [{ createBashToolDefinition, createEditToolDefinition }, { createTrackedWriteTool }] =
    await Promise.all([
      import('@earendil-works/pi-coding-agent'),
      import('../../history/tracked-write-tool.ts'),
    ])
  const bash = createBashToolDefinition(workspacePath, {
    shellPath: settings.getShellPath(),
    commandPrefix: settings.getShellCommandPrefix(),
    spawnHook: (run) => ({ ...run, env: projectProcessEnvironment(run.env) }),
  })
  const edit = createEditToolDefinition(workspacePath, {
    operations: {
      access: (path) => access(path, constants.R_OK | constants.W_OK),
      readFile: readUtf8,
      writeFile: overwriteFile,
    },
  })
  return [createTrackedWriteTool(workspacePath), edit, bash] as ToolDefinition[]
}

/** The framework decodes a file as UTF-8 and writes all of it back, which would destroy text in another encoding. */
async function readUtf8(path: string): Promise<Buffer> {
  const content = await readFile(path)
  if (isUtf8(content)) return content
  throw new Error(
    'This file is not UTF-8 text, so editing it here would damage it. Nothing was changed. ' +
      'Change it with a command that keeps its encoding.',
  )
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
