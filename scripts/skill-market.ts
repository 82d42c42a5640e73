import { createPrivateKey } from 'node:crypto'
import { access, readdir, readFile } from 'node:fs/promises'
import { extname, join, resolve } from 'node:path'
import { SKILL_COVER_FILE } from '#shared/skills/skill-files.ts'
import { parseSkillMetadata } from '#shared/skills/skill-metadata.ts'
import { isInside } from '../daemon/core/files/contained-path.ts'
import { checkSkillIndex, type IndexedSkill, type SkillIndex } from '../daemon/skills/market/skill-index.ts'
import { changeIndexFile, publicSide, publish, sha256 } from './market-files.ts'
import { packSkill, signSkill } from './skill-releases.ts'

export interface SkillMarketFolder {
  keyFile: string
  out: string
  /** Where `out` is served. */
  url: string
  /** The Skills are shown together as this one. */
  collection?: { id: string; title: string; description: string }
}

/** Adds each folder's Skill, in place of an earlier one of its name. Returns their entries. */
export async function addSkills(market: SkillMarketFolder, folders: string[]): Promise<IndexedSkill[]> {
  const { keyFile, out, url, collection } = market
  if (!url.startsWith('https://')) throw new Error('Releases download over HTTPS only.')
  if ([out, ...folders].some((folder) => isInside(keyFile, folder)))
    throw new Error('Keep the private key outside the folders that are published.')
  const key = createPrivateKey(await readFile(keyFile))
  const signer = { key, id: publicSide(key).id, url: url.replace(/\/$/, '') }

  const added: IndexedSkill[] = []
  for (const folder of folders) added.push(await addSkill(out, resolve(folder), signer, collection?.id))
  await changeSkillIndex(out, (index) => {
    const names = added.map(({ name }) => name)
    index.skills = [...index.skills.filter(({ name }) => !names.includes(name)), ...added]
    const listed = new Set(index.skills.map(({ name }) => name))
    for (const skill of added) skill.links = skill.links?.filter((name) => listed.has(name))
    if (!collection) return
    const earlier = index.collections.find(({ id }) => id === collection.id)
    const skills = [...new Set([...(earlier?.skills ?? []), ...names])]
    const cover = earlier?.cover ?? added.find((skill) => skill.cover)?.cover
    index.collections = [
      ...index.collections.filter((other) => other !== earlier),
      { ...collection, cover, skills },
    ]
  })
  return added
}

export function changeSkillIndex(out: string, change: (index: SkillIndex) => unknown): Promise<void> {
  const empty: SkillIndex = { schemaVersion: 1, categories: [], collections: [], skills: [] }
  return changeIndexFile(out, { empty, check: checkSkillIndex }, change)
}

async function addSkill(
  out: string,
  folder: string,
  { url, ...signer }: Parameters<typeof signSkill>[1],
  collection: string | undefined,
): Promise<IndexedSkill> {
  const text = await readFile(join(folder, 'SKILL.md'), 'utf8')
  const { name, description, projectTypes } = parseSkillMetadata(text)
  const packed = await packSkill(folder)
  if (name !== packed.name || !description)
    throw new Error(`${folder}: SKILL.md must name the folder and have a description.`)
  const path = `releases/${packed.sha256}.zip`
  await publish(out, path, packed.archive)
  const hasScripts = await access(join(folder, 'scripts')).then(
    () => true,
    () => false,
  )
  return {
    name,
    description,
    categories: [],
    collection,
    projectTypes,
    // Those that aren't on the market are left out again.
    links: Array.from(new Set(Array.from(text.matchAll(/\.\.\/([a-z0-9-]+)\//g), ([, linked]) => linked!))),
    cover: await publishCover(out, folder),
    scripts: hasScripts,
    size: packed.size,
    release: signSkill(packed, { ...signer, url: `${url}/${path}` }),
  }
}

async function publishCover(out: string, folder: string) {
  const cover = (await readdir(folder)).find((name) => SKILL_COVER_FILE.test(name))
  if (!cover) return undefined
  const bytes = await readFile(join(folder, cover))
  return publish(out, `assets/${sha256(bytes)}${extname(cover).toLowerCase()}`, bytes)
}
