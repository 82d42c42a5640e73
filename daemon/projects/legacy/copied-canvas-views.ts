import { lstat, readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { realFolders } from '../../core/files/contained-path.ts'

const LAYOUTS_FOLDER = 'canvas/editor'

/** Resets the boards of a copied project to fit the screen: older layouts store another computer's viewport. */
export async function fitCopiedCanvasViews(workspace: string): Promise<void> {
  const folder = join(workspace, LAYOUTS_FOLDER)
  if (!(await realFolders(workspace, LAYOUTS_FOLDER))) return
  const names = await readdir(folder).catch(() => [])
  for (const name of names.filter((file) => /^[\w-]+\.json$/.test(file))) {
    const path = join(folder, name)
    const layout = await readLayout(path)
    if (layout && layout.fitView !== true)
      await writeFileAtomic(path, `${JSON.stringify({ ...layout, fitView: true }, null, 2)}\n`, {
        mode: 0o666,
      })
  }
}

/** What isn't a layout stays as it is. */
async function readLayout(path: string) {
  try {
    if (!(await lstat(path)).isFile()) return undefined
    const layout: unknown = JSON.parse(await readFile(path, 'utf8'))
    return isRecord(layout) ? layout : undefined
  } catch {
    return undefined
  }
}
