import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { PROJECT_SKILLS_FOLDER } from '#shared/projects/project-layout.ts'
import { entryStatus, makeRealFolder } from '../../core/files/real-folder.ts'

/** Where Skills are installed; `folder` is the project folder's real path. */
export type SkillPlace = { scope: 'global' } | { scope: 'project'; folder: string }

export class SkillLibraryError extends Error {
  readonly statusCode: number
  /** "skill-taken": there is one of that name. "skill-changed": an update would replace the person's changes. */
  readonly code?: 'skill-taken' | 'skill-changed'

  constructor(message: string, statusCode = 400, code?: SkillLibraryError['code']) {
    super(message)
    this.statusCode = statusCode
    if (code) this.code = code
  }
}

export function isSamePlace(a: SkillPlace, b: SkillPlace): boolean {
  if (a.scope === 'global' || b.scope === 'global') return a.scope === b.scope
  return a.folder === b.folder
}

/** The folder of a project's own Skills, which may not exist. Refused when a link or a file is on the way. */
export async function projectSkillsRoot(folder: string): Promise<string> {
  return walkToSkills(folder, async (path) => (await entryStatus(path))?.isDirectory() ?? true)
}

export async function makeProjectSkillsRoot(folder: string): Promise<string> {
  return walkToSkills(folder, makeRealFolder)
}

/** One folder at a time: a link on the way would lead out of the project. */
async function walkToSkills(folder: string, isPlain: (path: string) => Promise<boolean>) {
  let path = folder
  for (const name of PROJECT_SKILLS_FOLDER.split('/')) {
    path = join(path, name)
    if (!(await isPlain(path)))
      throw new SkillLibraryError(`${PROJECT_SKILLS_FOLDER} in this project isn't a plain folder.`, 409)
  }
  return path
}

export async function makeGlobalRoot(root: string): Promise<string> {
  await mkdir(root, { recursive: true })
  return root
}
