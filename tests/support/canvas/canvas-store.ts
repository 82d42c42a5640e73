/*
 * Builds a canvas store over a new project in a temporary folder and gives tests direct access to
 * that project's `canvas` folder. `startCanvasStore` makes the folder, the project and the store
 * in that order, then spreads the file helpers of `canvasFolder` into its result. A test can thus
 * change files without going through the store. The helpers need only a workspace path, so they
 * also work without a store.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { ProjectType } from '#shared/projects/project-record.ts'
import { CanvasStore } from '../../../daemon/canvas/canvas-workspace/index.ts'
import type { MediaMigrations } from '../../../daemon/canvas/canvas-workspace/opening.ts'
import { createMediaMigrations, NOTHING_MOVED } from '../../../daemon/media/migration/moved-selections.ts'
import { projectManager } from '../project-manager.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { boardFile } from './canvas-boards.ts'

/** A real store over one project in a temporary folder, without HTTP. */
export async function startCanvasStore({
  type = 'web-game',
  mediaMigrations = createMediaMigrations(NOTHING_MOVED),
}: { type?: ProjectType; mediaMigrations?: MediaMigrations } = {}) {
  const projects = projectManager(await temporaryFolder())
  const project = await projects.create('Game', type)
  const store = new CanvasStore(projects, mediaMigrations)
  return { projects, project, id: project.id, store, ...canvasFolder(project.workspacePath) }
}

/** A workspace's canvas folder, read and written as an outside editor would. */
export function canvasFolder(workspace: string) {
  const path = (name: string) => join(workspace, 'canvas', name)
  const read = (name: string) => readFile(path(name), 'utf8')
  const write = async (name: string, content: unknown) => {
    // A name may contain folders, such as `boards/main.json`, so the parent is made first.
    await mkdir(dirname(path(name)), { recursive: true })
    // Strings go to disk unchanged, which lets a test write malformed JSON.
    await writeFile(path(name), typeof content === 'string' ? content : JSON.stringify(content))
  }
  /** A canvas whose only board, "main", holds these nodes. */
  const writeBoard = async (nodes: AssetCanvasNode[], index: object = {}) => {
    await write('boards/main.json', boardFile(nodes))
    // `index` is spread last: its `boards` would replace the default list whole, not merge with
    // it.
    await write('index.json', { version: 1, boards: [{ id: 'main', name: 'Main' }], documents: [], ...index })
  }
  return { workspace, path, read, write, writeBoard }
}
