import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { InstalledSkill, MarketSkillCollection, SkillList } from '#shared/skills/api.ts'
import type { SkillReference } from '../../../client/requests/skills.ts'
import { currentLanguage } from '../../../i18n/language.ts'
import { humanizeId } from '../../../widgets/composer/mentions/humanize-id.ts'
import { groupPluginVersions, isPluginEnabled } from '../../plugins/installed/installed-plugins.ts'

/** An installed Skill, with the id of its project if it belongs to one. */
export type LibrarySkill = InstalledSkill & SkillReference

/** Several Skills that were installed from the same collection. */
export interface InstalledCollection {
  collection: string
  title: string
  skills: LibrarySkill[]
}

export interface InventoryGroup {
  /** Absent for the Skills for every project. */
  project?: ProjectRecord
  entries: (LibrarySkill | InstalledCollection)[]
}

const collator = new Intl.Collator(currentLanguage)

/** The Skills for every project first, then those of each project. */
export function librarySkills({ global, projects = [] }: SkillList): LibrarySkill[] {
  return [
    ...global,
    ...projects.flatMap(({ project, skills }) => skills.map((skill) => ({ ...skill, project }))),
  ]
}

export function isSameSkill(a: SkillReference, b: SkillReference): boolean {
  return a.scope === b.scope && a.project === b.project && a.name === b.name
}

/** `query` is trimmed and in lower case. */
export function matchesSkill(
  { name, description }: Pick<InstalledSkill, 'name' | 'description'>,
  query: string,
) {
  return [name, humanizeId(name), description].join(' ').toLowerCase().includes(query)
}

export function inventoryGroups(
  skills: readonly LibrarySkill[],
  projects: readonly ProjectRecord[],
  collections: readonly MarketSkillCollection[],
): InventoryGroup[] {
  return [...Map.groupBy(skills, ({ project }) => project)].flatMap(([id, own]) => {
    const project = projects.find((candidate) => candidate.id === id)
    if (id !== undefined && !project) return []
    return { project, entries: groupByCollection(own, collections) }
  })
}

/** Collections of which several Skills are there come first. */
export function groupByCollection(
  skills: readonly LibrarySkill[],
  collections: readonly MarketSkillCollection[],
): InventoryGroup['entries'] {
  const groups = [...Map.groupBy(skills, ({ collection }) => collection)]
    .filter(([id, members]) => id !== undefined && members.length > 1)
    .map(([id, members]) => ({
      collection: id!,
      title: collections.find((listed) => listed.id === id)?.title ?? humanizeId(id!),
      skills: leadFirst(members, id!),
    }))
    .sort((a, b) => collator.compare(a.title, b.title))
  const grouped = new Set(groups.map(({ collection }) => collection))
  return [...groups, ...skills.filter(({ collection }) => !collection || !grouped.has(collection))]
}

/** A collection's lead is the Skill that has its name. */
export function leadFirst<Skill extends { name: string }>(
  skills: readonly Skill[],
  collection: string,
): Skill[] {
  const isLead = ({ name }: Skill) => name === collection
  return [...skills.filter(isLead), ...skills.filter((skill) => !isLead(skill))]
}

/** The plugins that bring Skills and are on, sorted by name. */
export function pluginsWithSkills(
  plugins: readonly InstalledPluginView[],
  query: string,
): InstalledPluginView[] {
  return groupPluginVersions(plugins)
    .map(({ plugin }) => plugin)
    .filter((plugin) => plugin.skills.length > 0 && isPluginEnabled(plugin))
    .filter(({ displayName, description, skills }) =>
      [displayName, description, ...skills.flatMap((skill) => [skill.name, skill.description])]
        .join(' ')
        .toLowerCase()
        .includes(query),
    )
}
