import { join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { readProjectText } from '../../../core/files/bounded-read.ts'

/** What package managers and build tools read as they start: each can name a program to run. */
const START_FILE =
  /^(?:package(?:-lock)?\.json|npm-shrinkwrap\.json|pnpm-(?:lock|workspace)\.yaml|yarn\.lock|bun\.lockb?|.+\.config\.[cm]?[jt]s)$/i

type Project = Pick<ProjectRecord, 'workspacePath' | 'startupDirectory' | 'previewCommand'>

/** Whether the preview may run what is in the file as a program, as far as its name and the package's scripts tell. */
export async function decidesStart(project: Project, path: string): Promise<boolean> {
  const name = path.split('/').at(-1)!
  if (START_FILE.test(name)) return true
  const manifestPath = join(project.workspacePath, project.startupDirectory ?? '.', 'package.json')
  const manifest = parseJson(await readProjectText(manifestPath).catch(() => ''))
  const commands = [project.previewCommand ?? '', JSON.stringify(asRecord(manifest).scripts ?? {})]
  return commands.some((command) => command.includes(name))
}
