import { isUtf8 } from 'node:buffer'
import { access, constants, readFile } from 'node:fs/promises'
import { createEditToolDefinition } from '@earendil-works/pi-coding-agent'
import { overwriteFile } from '../../core/files/overwrite-file.ts'
import { fileRevision, type SeenFiles } from '../../history/seen-files.ts'
import { exactEdit } from './exact-edit.ts'

type EditTool = ReturnType<typeof createEditToolDefinition>

/**
 * The agent's tool for changing parts of a file. The framework's own also matches text loosely, and then rewrites whole
 * lines with plain quotes, dashes and blanks; it never has to here, since it is handed the text as the file has it.
 * Loads the agent framework, so import this module only where an agent session is built.
 */
export function createExactEditTool(workspace: string, seen: SeenFiles): EditTool {
  return {
    ...createEditToolDefinition(workspace),
    execute(id, { path, edits: given }, ...rest) {
      const edits = [...given]
      let revision: string | undefined
      const exact = createEditToolDefinition(workspace, {
        operations: {
          access: async (file) => {
            revision = await fileRevision(file)
            await access(file, constants.R_OK | constants.W_OK)
          },
          readFile: async (file) => {
            const content = await readUtf8(file)
            // The framework looks at the edits only after this.
            edits.splice(0, edits.length, ...given.map((edit) => exactEdit(content.toString(), edit)))
            return content
          },
          writeFile: async (file, content) => {
            if ((await fileRevision(file)) !== revision)
              throw new Error('The file was saved by someone else just now. Nothing was changed. Try again.')
            await overwriteFile(file, content)
            // The agent still hasn't seen what others changed elsewhere in the file.
            if (seen.get(file) === revision) seen.set(file, await fileRevision(file))
          },
        },
      })
      return exact.execute(id, { path, edits }, ...rest)
    },
  }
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
