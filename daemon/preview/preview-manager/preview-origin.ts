import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'

type Project = Pick<ProjectRecord, 'workspacePath'> & Partial<Pick<ProjectRecord, 'storagePath'>>

/** The port of the last start: browsers keep what a game stores by its origin. */
export async function readPreviewPort(project: Project): Promise<number | undefined> {
  try {
    const origin: unknown = JSON.parse(await readFile(originPath(project), 'utf8'))
    const port = isRecord(origin) ? Number(origin.port) : 0
    return Number.isInteger(port) && port >= 1024 && port <= 65535 ? port : undefined
  } catch {
    return undefined // any free port will do
  }
}

export async function writePreviewPort(project: Project, port: number): Promise<void> {
  await mkdir(dirname(originPath(project)), { recursive: true })
  await writeFile(originPath(project), JSON.stringify({ port }))
}

function originPath({ storagePath, workspacePath }: Project) {
  return join(storagePath ?? join(workspacePath, '.data'), 'preview-origin.json')
}
