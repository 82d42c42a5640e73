import Type from 'typebox'
import type { LocaleQuery } from '#shared/core/api.ts'
import type { Bytes } from '#shared/core/route-content.ts'
import { SKILL_NAME_MAX_LENGTH, SKILL_NAME_PATTERN } from './skill-files.ts'

const closed = { additionalProperties: false }
export const SkillName = Type.String({ pattern: SKILL_NAME_PATTERN, maxLength: SKILL_NAME_MAX_LENGTH })
/** A collection may have well over a thousand. */
const SkillNames = Type.Array(SkillName)
const ProjectId = Type.String({ minLength: 1, maxLength: 200 })

/** Where a Skill is installed: for every project, or in the one that `project` names. */
const target = {
  scope: Type.Enum(['global', 'project']),
  project: Type.Optional(ProjectId),
}
const SkillTarget = Type.Object(target, closed)
export type SkillTarget = Type.Static<typeof SkillTarget>
export type SkillScope = SkillTarget['scope']

/** Both stay open: when unlisted keys are dropped, a closed one would take the other's before its `type` is compared. */
const InstallSource = Type.Union([
  Type.Object({ type: Type.Literal('github'), url: Type.String({ minLength: 1, maxLength: 2048 }) }),
  /** The folder's full path. */
  Type.Object({ type: Type.Literal('directory'), path: Type.String({ minLength: 1, maxLength: 4096 }) }),
])
export type SkillInstallSource = Type.Static<typeof InstallSource>

export const SkillsQuery = Type.Object(
  {
    project: Type.Optional(Type.String()),
    /** Adds every project's own Skills. */
    projects: Type.Optional(Type.Literal('all')),
  },
  closed,
)

export const InspectSkills = Type.Object({ source: InstallSource, ...target }, closed)
export type InspectSkills = Type.Static<typeof InspectSkills>

export const InstallSkills = Type.Object(
  {
    source: InstallSource,
    ...target,
    /** Only these of the source's Skills, and those that they link to. */
    names: Type.Optional(SkillNames),
    /** Replaces Skills of the same names. */
    replace: Type.Optional(Type.Boolean()),
  },
  closed,
)
export type InstallSkills = Type.Static<typeof InstallSkills>

/** `name` is the chosen file's name. */
const archive = { ...target, name: Type.Optional(Type.String({ maxLength: 255 })) }
export const InspectSkillArchive = Type.Object(archive, closed)
export type InspectSkillArchive = Type.Static<typeof InspectSkillArchive>

export const InstallSkillArchive = Type.Object(
  {
    ...archive,
    names: Type.Optional(Type.Union([SkillName, SkillNames])),
    replace: Type.Optional(Type.Enum(['true', 'false'])),
  },
  closed,
)
export type InstallSkillArchive = Type.Static<typeof InstallSkillArchive>

export const RemoveSkills = Type.Object({ ...target, names: SkillNames }, closed)
export type RemoveSkills = Type.Static<typeof RemoveSkills>

export const SkillParams = Type.Object({ scope: target.scope, name: SkillName })
/** Names the project of a project's Skill. */
export const SkillQuery = Type.Object({ project: target.project }, closed)
export type SkillQuery = Type.Static<typeof SkillQuery>
export const SkillFileQuery = Type.Object(
  { project: target.project, path: Type.Optional(Type.String()) },
  closed,
)

export const MoveSkill = Type.Object({ project: ProjectId }, closed)
export const ProjectSkillParams = Type.Object({ projectId: Type.String(), name: SkillName })
export const ProjectSkillSwitch = Type.Object({ on: Type.Boolean() }, closed)

export const InstallMarketSkill = Type.Object(
  {
    name: SkillName,
    ...target,
    replace: Type.Optional(Type.Boolean()),
  },
  closed,
)
export type InstallMarketSkill = Type.Static<typeof InstallMarketSkill>

export const UpdateMarketSkill = Type.Object(
  {
    name: SkillName,
    ...target,
    /** The person agreed to lose their changes to the Skill's files. */
    confirmed: Type.Optional(Type.Boolean()),
  },
  closed,
)
export type UpdateMarketSkill = Type.Static<typeof UpdateMarketSkill>

export const SkillMarketAssetQuery = Type.Object({ path: Type.Optional(Type.String()) }, closed)

/** Where an installed Skill came from. */
export type SkillSource =
  | {
      type: 'github'
      /** "owner/repo". */
      repository: string
      commit: string
      /** The branch or tag, and the folder, that the address named. */
      ref?: string
      path?: string
    }
  | { type: 'directory'; path: string }
  /** `name` is the ZIP file's, without its ending. */
  | { type: 'archive'; name?: string }
  /** `host` is the market's. Without one the Skill came with the application. */
  | { type: 'market'; version: string; host?: string }

export interface InstalledSkill {
  name: string
  /** Empty when its `SKILL.md` has none that can be read. */
  description: string
  scope: SkillScope
  /** A Skill that was copied in by hand has no source. */
  source?: SkillSource
  /** The collection that it was installed with. */
  collection?: string
  installedAt?: string
  /** In bytes. */
  size: number
  /** The Skill brings programs. */
  scripts: boolean
  readme: boolean
  /** The path of its picture, inside its folder. */
  cover?: string
  /** The only kinds of project whose agents get it. */
  projectTypes?: string[]
  /** Only in a project's list, on Skills for every project: whether this project uses it. */
  on?: boolean
}

export interface SkillList {
  /** The Skills for every project. */
  global: InstalledSkill[]
  /** The project's own, when one was asked for. */
  project?: InstalledSkill[]
  /** Every project's own, when they were asked for; projects without Skills are left out. */
  projects?: { project: string; skills: InstalledSkill[] }[]
}

export interface ProjectSkillList extends SkillList {
  project: InstalledSkill[]
}

export interface SkillInspection {
  skills: InstalledSkill[]
  /** The names that are already installed there. */
  taken: string[]
  /** Sentences for the person about what the copy changed or left out. */
  notes: string[]
}

/** A refusal carries the `code` "skill-taken", or "skill-changed" for an update that would replace changed files. */
export interface SkillInstallation {
  installed: InstalledSkill[]
  notes: string[]
}

export interface SkillFileEntry {
  /** From the Skill's folder, with "/" between names. */
  path: string
  kind: 'file' | 'folder'
  size?: number
  /** The content type of a known media extension. */
  mediaType?: string
}

export interface SkillFileListing {
  entries: SkillFileEntry[]
  truncated: boolean
}

export interface SkillMarketListing {
  status: 'off' | 'unavailable' | 'ok'
  /** The last read failed, and an older copy is shown. */
  stale?: true
  /** Names are in the language that was asked for. */
  categories: { id: string; name: string }[]
  collections: MarketSkillCollection[]
  skills: MarketSkill[]
}

export interface MarketSkillCollection {
  id: string
  title: string
  description: string
  /** A path for the market's asset route, as are a Skill's `cover` and `motion`. */
  cover?: string
  skills: string[]
}

export interface MarketSkill {
  name: string
  description: string
  /** Category ids. */
  categories: string[]
  collection?: string
  projectTypes?: string[]
  /** Skills that are installed with it. */
  links?: string[]
  cover?: string
  /** A moving preview: a video or an animated picture. */
  motion?: string
  scripts: boolean
  size: number
  version: string
}

/** An installed Skill whose version differs from the market's. */
export interface SkillUpdate {
  name: string
  scope: SkillScope
  project?: string
  version: string
  latest: string
  /** The Skill's files were changed since it was installed. */
  modified: boolean
}

export interface SkillsApi {
  'GET /skills': { query: Type.Static<typeof SkillsQuery>; answer: SkillList }
  'POST /skills': { body: InstallSkills; answer: SkillInstallation }
  'POST /skills/inspect': { body: InspectSkills; answer: SkillInspection }
  /** The body is a ZIP, sent as "application/zip". */
  'POST /skills/archive': { query: InstallSkillArchive; body: Bytes; answer: SkillInstallation }
  'POST /skills/archive/inspect': { query: InspectSkillArchive; body: Bytes; answer: SkillInspection }
  'DELETE /skills/:scope/:name': { query: SkillQuery }
  'POST /skills/remove': { body: RemoveSkills }
  /** From every project into the one named, or from that one to every project. */
  'POST /skills/:scope/:name/move': { body: Type.Static<typeof MoveSkill>; answer: InstalledSkill }
  'GET /skills/:scope/:name/folder': { query: SkillQuery; answer: { path: string } }
  'GET /skills/:scope/:name/files': { query: SkillQuery; answer: SkillFileListing }
  'GET /skills/:scope/:name/file': { query: SkillQuery & { path: string }; answer: Bytes }
  'PUT /projects/:projectId/skills/:name': {
    body: Type.Static<typeof ProjectSkillSwitch>
    answer: ProjectSkillList
  }

  'GET /skills/market': { query: LocaleQuery; answer: SkillMarketListing }
  'GET /skills/market/asset': { query: { path: string }; answer: Bytes }
  'POST /skills/market/install': { body: InstallMarketSkill; answer: SkillInstallation }
  'POST /skills/market/update': { body: UpdateMarketSkill; answer: SkillInstallation }
  'GET /skills/market/updates': { answer: SkillUpdate[] }
}
