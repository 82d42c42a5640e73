import { createHash, sign, type KeyObject } from 'node:crypto'
import { closeSync, openSync } from 'node:fs'
import { readdir, readFile, stat } from 'node:fs/promises'
import { basename, join, posix } from 'node:path'
import { ZipWriter } from '../daemon/core/files/zip-writer.ts'
import { inTemporaryFolder } from '../daemon/plugins/market/sources/fetched-package.ts'
import { skillReleaseMessage, type SkillRelease } from '../daemon/skills/market/skill-releases.ts'

export interface PackedSkill {
  name: string
  /** Of the contents: the same files always have the same version. */
  version: string
  archive: Buffer
  sha256: string
  /** Of the files, in bytes. */
  size: number
}

/** Packs a Skill's folder, whose name is the Skill's, without hidden files. */
export function packSkill(folder: string): Promise<PackedSkill> {
  const name = basename(folder)
  return inTemporaryFolder('brivalto-skill-', async (temporary) => {
    const file = join(temporary, 'skill.zip')
    const output = openSync(file, 'wx')
    let size = 0
    try {
      const zip = new ZipWriter(output)
      for (const path of await skillFiles(folder)) {
        const status = await stat(join(folder, path))
        const mode = 0o100_644 | (status.mode & 0o111 ? 0o111 : 0)
        zip.addFile({ path: posix.join(name, path), mode, compress: true }, join(folder, path), status.size)
        size += status.size
      }
      zip.end()
    } finally {
      closeSync(output)
    }
    const archive = await readFile(file)
    const sha256 = createHash('sha256').update(archive).digest('hex')
    return { name, version: sha256.slice(0, 16), archive, sha256, size }
  })
}

export function signSkill(
  { name, version, archive, sha256 }: PackedSkill,
  { url, key, id }: { url: string; key: KeyObject; id: string },
): SkillRelease {
  const signature = sign(null, skillReleaseMessage({ name, version, sha256 }), key).toString('base64')
  return { name, version, url, size: archive.length, sha256, key: id, signature }
}

async function skillFiles(folder: string, inner = ''): Promise<string[]> {
  const files: string[] = []
  const entries = await readdir(join(folder, inner), { withFileTypes: true })
  for (const entry of entries.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
    const path = posix.join(inner, entry.name)
    if (entry.name.startsWith('.') || entry.name === 'node_modules') continue
    if (entry.isDirectory()) files.push(...(await skillFiles(folder, path)))
    else if (entry.isFile()) files.push(path)
    else throw new Error(`${path} is neither a file nor a folder.`)
  }
  return files
}
