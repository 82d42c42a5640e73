import { lstat, readdir, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { ProjectRecord } from '#shared/projects/project-record.ts'

const FOLDER_MATCH_MS = 5000
const MAX_REMEMBERED_MATCHES = 500

/** Finds projects by folder. Hosts and watchers name a folder by its real path, the registry as the person chose it. */
export class ProjectFolders {
  #projects: { list(): readonly ProjectRecord[] }
  #realPaths = new Map<string, string>()

  constructor(projects: { list(): readonly ProjectRecord[] }) {
    this.#projects = projects
  }

  async projectAt(folder: string): Promise<ProjectRecord | undefined> {
    const projects = this.#projects.list()
    const known = projects.find((project) => this.isAt(project, folder))
    if (known) return known
    // A failure isn't cached: the folder may be on a drive that comes back.
    await Promise.allSettled(
      projects.map(async ({ workspacePath }) => {
        if (!this.#realPaths.has(workspacePath))
          this.#realPaths.set(workspacePath, await realpath(workspacePath))
      }),
    )
    return projects.find((project) => this.isAt(project, folder))
  }

  /** Knows only the real paths that `projectAt` has looked up. */
  isAt({ workspacePath }: ProjectRecord, folder: string): boolean {
    return workspacePath === folder || this.#realPaths.get(workspacePath) === folder
  }
}

/** Tests folders for plugins' activation files. Every turn and command asks, so answers are cached for a moment. */
export class FolderMatches {
  #answers = new Map<string, { has: boolean; at: number }>()

  async folderHas(folder: string, patterns: readonly string[]): Promise<boolean> {
    const key = [folder, ...patterns].join('\0')
    const known = this.#answers.get(key)
    if (known && performance.now() - known.at < FOLDER_MATCH_MS) return known.has

    const has = await hasAnyFile(folder, patterns)
    if (this.#answers.size > MAX_REMEMBERED_MATCHES) this.#answers.clear()
    this.#answers.set(key, { has, at: performance.now() })
    return has
  }
}

/** A pattern is a path from the folder, or "*." and an extension in any case. Links don't count. */
async function hasAnyFile(folder: string, patterns: readonly string[]) {
  let names: string[] | undefined
  for (const pattern of patterns) {
    if (pattern.startsWith('*.')) {
      names ??= await lowercaseFileNames(folder)
      const ending = pattern.slice(1).toLowerCase()
      if (names.some((name) => name.endsWith(ending) && name !== ending)) return true
    } else if ((await lstat(join(folder, pattern)).catch(() => undefined))?.isFile()) return true
  }
  return false
}

async function lowercaseFileNames(folder: string) {
  const children = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return children.filter((child) => child.isFile()).map(({ name }) => name.toLowerCase())
}
