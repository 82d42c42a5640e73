import { join, posix } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import { BUILD_FOLDERS, PROJECT_SETTINGS_FILE } from '#shared/projects/project-layout.ts'
import { readFileBounded } from '../../core/files/bounded-read.ts'
import { isRealFolder } from '../../core/files/real-folder.ts'
import { isUnder } from '../../core/files/slash-path.ts'
import { readGitIndex } from './git-index.ts'

/** Keeps an empty folder in git. */
const PLACEHOLDER = /\/\.git(?:keep|ignore)$/
const BUILD_SCRIPT = /^build\b/
const BUILD_TOOL =
  /(?:^|[\s/])(?:tsc|vite|webpack|rollup|rolldown|esbuild|parcel|browserify|gulp|grunt|tsup)\b/
/** These write what scripts import, and a page only with a package that makes or copies one. */
const BUNDLER = /^(?:tsc|webpack|rollup|esbuild|browserify)\b/
const PAGE_PACKAGE = /html|copy/
/** A path in quotes, in an attribute without them, or in a stylesheet's "url(…)". */
const TEXT_FILE = /["'`(=]\s*([^"'`()=<>\s:?#]+\.(?:m?js|css|json))\b/g
const MAX_FILES = 500
const MAX_FILE_BYTES = 1024 * 1024

/**
 * Which of the folders at a workspace's root that are named like a build's output hold the game's own files: git tracks
 * something in them, or the page loads from them and no build script makes them. For a large repository it needs a thread.
 */
export async function readOwnBuildFolders(workspace: string): Promise<string[]> {
  const present = await presentBuildFolders(workspace)
  if (present.length === 0) return []
  const { paths = [] } = readGitIndex({ workspace })
  const isTracked = (folder: string) =>
    paths.some((path) => path.startsWith(`${folder}/`) && !PLACEHOLDER.test(path))
  const others = present.filter((folder) => !isTracked(folder))
  const loaded = others.length > 0 ? await untrackedFolders(workspace, others) : []
  return present.filter((folder) => !others.includes(folder) || loaded.includes(folder))
}

export async function presentBuildFolders(workspace: string): Promise<string[]> {
  const present = await Promise.all(BUILD_FOLDERS.map((folder) => isRealFolder(join(workspace, folder))))
  return BUILD_FOLDERS.filter((_, index) => present[index])
}

async function untrackedFolders(workspace: string, folders: string[]): Promise<string[]> {
  const { scripts, dependencies, devDependencies } = await readRecord(join(workspace, 'package.json'))
  const commands = Object.entries(isRecord(scripts) ? scripts : {})
  const builds = commands.filter(([name]) => BUILD_SCRIPT.test(name)).map(([, command]) => String(command))
  if (builds.length === 0 && !commands.some(([, command]) => BUILD_TOOL.test(String(command))))
    return loadedFolders(workspace, folders)

  // Templates for bundlers often keep the page and its pictures where the script is put.
  const packages = [dependencies, devDependencies].flatMap((list) =>
    isRecord(list) ? Object.keys(list) : [],
  )
  const makesPage =
    !builds.every((command) => BUNDLER.test(command)) || packages.some((name) => PAGE_PACKAGE.test(name))
  if (makesPage || (await readText(join(workspace, 'index.html'))) !== '') return []
  const pages = await Promise.all(folders.map((folder) => readText(join(workspace, folder, 'index.html'))))
  return folders.filter((_, index) => pages[index] !== '')
}

/** Those in which the game's page lies, or which are named in it or in a file that it loads. */
async function loadedFolders(workspace: string, folders: string[]): Promise<string[]> {
  const { startupDirectory = '.' } = await readRecord(join(workspace, PROJECT_SETTINGS_FILE))
  if (startupDirectory !== '.') return folders.filter((folder) => isUnder(String(startupDirectory), folder))

  const loaded = new Set<string>()
  const files = new Set(['index.html'])
  for (const file of files) {
    const text = await readText(join(workspace, file))
    for (const folder of folders)
      if (new RegExp(`["'\`(=]\\s*(?:\\.{0,2}/)*${folder}/`).test(text)) loaded.add(folder)
    if (loaded.size === folders.length) break
    for (const [, path] of text.matchAll(TEXT_FILE)) {
      // An import is relative to its file, all else to the page.
      for (const found of [posix.join(posix.dirname(file), path!), posix.join('.', path!)])
        if (!found.startsWith('..') && files.size < MAX_FILES) files.add(found.replace(/^\//, ''))
    }
  }
  return [...loaded]
}

async function readRecord(path: string): Promise<Record<string, unknown>> {
  try {
    const value: unknown = JSON.parse(await readText(path))
    return isRecord(value) ? value : {}
  } catch {
    return {} // missing, or being edited
  }
}

/** Empty for a file that is missing, can't be read or is too large. */
async function readText(path: string): Promise<string> {
  return readFileBounded(path, MAX_FILE_BYTES).then(String, () => '')
}
