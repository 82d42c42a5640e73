import { glob } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import { readProjectText } from '../../core/files/bounded-read.ts'

const ROUTERS = [
  'react-router',
  'react-router-dom',
  'vue-router',
  'wouter',
  '@tanstack/react-router',
  '@solidjs/router',
]
const PATH_ROUTERS = [
  /\bimport\s*\{[^}]*\b(?:BrowserRouter|createBrowserRouter|createWebHistory)\b/,
  /\bimport\s*\{[^}]*\}\s*from\s*["']wouter["']/,
  /\bimport\s*\{[^}]*\bcreateRouter\b[^}]*\}\s*from\s*["']@tanstack\//,
  /\bimport\s*\{[^}]*\bRouter\b[^}]*\}\s*from\s*["']@solidjs\//,
]
/** With these, wouter and TanStack's router read the address's hash. */
const HASH_ROUTES = /\b(?:useHashLocation|createHashHistory)\b/
/** As in `basename={location.pathname}`. */
const BASE_OF_PAGE = /\b(?:base(?:name|path)?|createWebHistory)\b.*\blocation\b/
const NOT_SOURCE = /^(?:node_modules|dist|build|out|\..*)$/

/** Whether the game's router reads the path of the address. In a folder that path fits no route, so the game is empty. */
export async function hasPathRoutes(source: string, manifest: Record<string, unknown> | undefined) {
  const { dependencies, devDependencies } = manifest ?? {}
  const hasRouter = [dependencies, devDependencies].some(
    (list) => isRecord(list) && ROUTERS.some((name) => name in list),
  )
  if (!hasRouter) return false
  let isPathRouter = false
  const exclude = (path: string) => NOT_SOURCE.test(basename(path))
  for await (const path of glob('**/*.{js,jsx,ts,tsx}', { cwd: source, exclude })) {
    const text = await readProjectText(join(source, path)).catch(() => '') // a folder may be called "three.js"
    if (HASH_ROUTES.test(text)) return false
    isPathRouter ||= PATH_ROUTERS.some((router) => router.test(text)) && !BASE_OF_PAGE.test(text)
  }
  return isPathRouter
}
