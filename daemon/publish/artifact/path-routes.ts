import { glob } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import { readProjectText } from '../../core/files/bounded-read.ts'

const ROUTERS = ['react-router', 'react-router-dom', 'vue-router']
const PATH_ROUTER = /\bimport\s*\{[^}]*\b(?:BrowserRouter|createBrowserRouter|createWebHistory)\b/
/** As in `basename={location.pathname}`. */
const BASE_OF_PAGE = /\b(?:basename|createWebHistory)\b.*\blocation\b/
const NOT_SOURCE = /^(?:node_modules|dist|build|out|\..*)$/

/** Whether the game's router reads the path of the address. In a folder that path fits no route, so the game is empty. */
export async function hasPathRoutes(source: string, manifest: Record<string, unknown> | undefined) {
  const { dependencies, devDependencies } = manifest ?? {}
  const hasRouter = [dependencies, devDependencies].some(
    (list) => isRecord(list) && ROUTERS.some((name) => name in list),
  )
  if (!hasRouter) return false
  const exclude = (path: string) => NOT_SOURCE.test(basename(path))
  for await (const path of glob('**/*.{js,jsx,ts,tsx}', { cwd: source, exclude })) {
    const text = await readProjectText(join(source, path)).catch(() => '') // a folder may be called "three.js"
    if (PATH_ROUTER.test(text) && !BASE_OF_PAGE.test(text)) return true
  }
  return false
}
