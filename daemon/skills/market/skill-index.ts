import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { SkillName } from '#shared/skills/api.ts'
import { SkillRelease } from './skill-releases.ts'

/** The default index, a setting of the build: HTTPS, with the path "/skills/v1/index.json". Empty while there is none. */
export const SKILL_INDEX_URL: string = ''

const { Optional } = Type
const text = (maxLength: number) => Type.String({ maxLength })

const IndexedSkill = Type.Object({
  name: SkillName,
  description: text(1024),
  categories: Type.Array(text(64), { maxItems: 10 }),
  collection: Optional(SkillName),
  projectTypes: Optional(Type.Array(text(64), { maxItems: 20 })),
  /** Skills that it needs installed with it. */
  links: Optional(Type.Array(SkillName, { maxItems: 100 })),
  cover: Optional(text(500)),
  motion: Optional(text(500)),
  scripts: Type.Boolean(),
  size: Type.Integer({ minimum: 0 }),
  release: SkillRelease,
})
export type IndexedSkill = Type.Static<typeof IndexedSkill>

const SkillCollection = Type.Object({
  id: SkillName,
  title: text(200),
  description: text(2000),
  cover: Optional(text(500)),
  skills: Type.Array(SkillName, { maxItems: 500 }),
})

/** Open objects: a later market may add keys. */
const SkillIndex = Type.Object({
  schemaVersion: Type.Literal(1),
  categories: Type.Array(
    Type.Object({
      id: text(64),
      /** By language. */
      name: Type.Record(Type.String(), text(200)),
    }),
    { maxItems: 100 },
  ),
  collections: Type.Array(SkillCollection, { maxItems: 500 }),
  skills: Type.Array(IndexedSkill, { maxItems: 5000 }),
})
export type SkillIndex = Type.Static<typeof SkillIndex>

export const checkSkillIndex = jsonCheck(SkillIndex)

export function isSkillIndex(value: unknown): value is SkillIndex {
  return checkSkillIndex(value).problem === undefined
}
