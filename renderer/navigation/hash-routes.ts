import { decodePercent } from '#shared/core/decode-percent.ts'
import { ownEntry } from '#shared/core/record.ts'
import type { ProviderKind } from '#shared/plugins/plugin-roles.ts'
import type { ProjectType } from '#shared/projects/project-record.ts'
import { isProjectType } from '#shared/projects/project-runtime.ts'

export const PLUGIN_SECTIONS = [
  'featured',
  'engine',
  'agent',
  'models',
  'models-gateway',
  'models-language',
  'models-image',
  'models-video',
  'models-audio',
  'models-3d',
  'create',
  'create-art',
  'create-3d',
  'create-audio',
  'create-video',
  'create-design',
  'create-story',
  'create-templates',
  'ship',
  'ship-testing',
  'ship-publishing',
  'ship-online',
  'connect',
  'connect-workflow',
  'connect-integration',
  'more',
  'more-theme',
  'more-learning',
  'other',
] as const
export type PluginSection = (typeof PLUGIN_SECTIONS)[number]

/** Short names that links may use. */
export const PLUGIN_SECTION_ALIASES = {
  image: 'models-image',
  audio: 'models-audio',
  '3d': 'models-3d',
  video: 'models-video',
  design: 'create-design',
} as const satisfies Record<string, PluginSection>

const SETTINGS_SECTIONS = [
  'general',
  'account',
  'billing',
  'appearance',
  'providers',
  'agents',
  'web-search',
  'network',
  'connections',
  'mcp-server',
  'usage',
  'about',
] as const
export type SettingsSection = (typeof SETTINGS_SECTIONS)[number]
export const DEFAULT_SETTINGS_SECTION: SettingsSection = 'general'

const PROVIDER_KINDS: readonly ProviderKind[] = ['language', 'image', 'video', '3d', 'audio']

export type PluginsTab = 'installed' | 'discover' | 'mine'
export type SkillsTab = 'discover' | 'installed'
export type ProjectView = 'design'

export interface SkillAddress {
  scope: 'global' | 'project'
  name: string
  /** The project of a project's skill. */
  project?: string
}

export interface ProjectFilters {
  projectType?: ProjectType
  query?: string
  /** Without it the newest change comes first. */
  sort?: 'name'
}

export type AppRoute =
  | { page: 'home' | 'community' }
  | ({ page: 'projects' } & ProjectFilters)
  | { page: 'project'; projectId: string; conversationId?: string; view?: ProjectView }
  | { page: 'plugins'; pluginId?: string; tab?: PluginsTab; section?: PluginSection }
  | { page: 'plugin-builder'; sessionId: string; conversationId?: string }
  | { page: 'skills'; tab?: SkillsTab; skill?: SkillAddress }
  | { page: 'settings'; section: SettingsSection; kind?: ProviderKind; agent?: string }
  | { page: 'community-profile'; authorId: string }
  | { page: 'game'; gameId: string }

/** A page whose address takes no parameters. */
export type PageName = 'home' | 'projects' | 'community' | 'plugins' | 'skills' | 'settings'

const HOME: AppRoute = { page: 'home' }

/** What an address shows. One that names nothing shows Home. */
export function parseHashRoute(hash: string): AppRoute {
  for (const [form, read] of ROUTES) {
    const parts = form.exec(hash)
    const route = parts && read(parts.groups ?? {})
    if (route) return route
  }
  return HOME
}

type Parts = Record<string, string | undefined>

/** The first pattern that matches and parses wins. */
const ROUTES: [form: RegExp, read: (parts: Parts) => AppRoute | undefined][] = [
  [/^(?:#\/(?:home)?)?$/, () => HOME],
  [
    /^#\/plugins\/builder\/(?<id>[0-9a-f-]{36})(?:\/conversations\/(?<conversation>[^/]+))?$/,
    ({ id, conversation }) => ({
      page: 'plugin-builder',
      sessionId: id!,
      ...given({ conversationId: decode(conversation) }),
    }),
  ],
  [
    /^#\/plugins\?section=(?<section>[a-z0-9-]+)$/,
    ({ section }) => {
      const name = ownEntry<string>(PLUGIN_SECTION_ALIASES, section!) ?? section
      const known = PLUGIN_SECTIONS.find((each) => each === name)
      return known && { page: 'plugins', section: known }
    },
  ],
  [/^#\/plugins\?adds=projectType$/, () => ({ page: 'plugins', section: 'engine' })],
  [
    /^#\/plugins\?tab=(?<tab>installed|discover|mine)$/,
    ({ tab }) => ({ page: 'plugins', tab: tab as PluginsTab }),
  ],
  [
    /^#(?:\/settings)?\/plugins(?:\/(?<id>[^/?]+)(?:\?tab=(?<tab>installed|mine))?)?$/,
    ({ id, tab }) => {
      const pluginId = decode(id)
      if (pluginId === undefined) return { page: 'plugins' }
      return { page: 'plugins', pluginId, ...given({ tab: tab as PluginsTab | undefined }) }
    },
  ],
  [/^#\/skills\?tab=(?<tab>discover|installed)$/, ({ tab }) => ({ page: 'skills', tab: tab as SkillsTab })],
  [
    /^#\/skills(?:\/(?<scope>global|project)\/(?<name>[a-z0-9-]+))?(?:\?project=(?<project>[^&#]+))?$/,
    ({ scope, name, project }) => {
      if (scope === 'global') return { page: 'skills', skill: { scope, name: name! } }
      const owner = decode(project)
      if (scope !== 'project' || owner === undefined) return { page: 'skills' }
      return { page: 'skills', skill: { scope, name: name!, project: owner } }
    },
  ],
  [
    /^#\/settings(?:\/(?<section>[a-z-]+))?$/,
    ({ section = DEFAULT_SETTINGS_SECTION }) => {
      const known = SETTINGS_SECTIONS.find((each) => each === section)
      return known && { page: 'settings', section: known }
    },
  ],
  [
    /^#\/settings\/providers\?kind=(?<kind>[a-z0-9]+)$/,
    ({ kind }) => {
      const known = PROVIDER_KINDS.find((each) => each === kind)
      return known && { page: 'settings', section: 'providers', kind: known }
    },
  ],
  [
    /^#\/settings\/agents\/(?<agent>[a-z0-9.-]+)$/,
    ({ agent }) => ({ page: 'settings', section: 'agents', agent: agent! }),
  ],
  [/^#\/community(?:\/games)?$/, () => ({ page: 'community' })],
  [
    /^#\/community\/creators\/(?<author>[^/]+)$/,
    ({ author }) => {
      const authorId = decode(author)
      return authorId === undefined ? HOME : { page: 'community-profile', authorId }
    },
  ],
  [/^#\/projects(?:\?(?<query>.*))?$/, ({ query }) => ({ page: 'projects', ...projectFilters(query) })],
  [
    /^#\/community\/games\/(?<game>[^/]+)$/,
    ({ game }) => {
      const gameId = decode(game)
      return gameId === undefined ? HOME : { page: 'game', gameId }
    },
  ],
  [
    /^#\/projects\/(?<project>[^/]+?)(?:\/conversations\/(?<conversation>[^/]+?))?(?<design>\/design)?$/,
    ({ project, conversation, design }) => {
      const [projectId, conversationId] = [decode(project), decode(conversation)]
      if (projectId === undefined || (conversation !== undefined && conversationId === undefined)) return HOME
      const view: ProjectView | undefined = design ? 'design' : undefined
      return { page: 'project', projectId, ...given({ conversationId, view }) }
    },
  ],
]

function projectFilters(query?: string): ProjectFilters {
  const parameters = new URLSearchParams(query)
  const type = parameters.get('type')
  return given({
    projectType: isProjectType(type) ? type : undefined,
    query: parameters.get('q') || undefined,
    sort: parameters.get('sort') === 'name' ? ('name' as const) : undefined,
  })
}

function given<Fields extends object>(
  fields: Fields,
): { [Name in keyof Fields]?: NonNullable<Fields[Name]> } {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as never
}

// The reverse: the address of each page.

export function pageRoute(page: PageName): string {
  if (page === 'home') return '#/'
  return page === 'community' ? communityRoute() : `#/${page}`
}

export function settingsRoute(section: SettingsSection, agent?: string): string {
  return agent && section === 'agents' ? `#/settings/agents/${agent}` : `#/settings/${section}`
}

export function providerSettingsRoute(kind?: ProviderKind): string {
  return `#/settings/providers${kind ? `?kind=${kind}` : ''}`
}

export function projectsRoute({ projectType, query, sort }: ProjectFilters = {}): string {
  const parameters = new URLSearchParams()
  if (projectType) parameters.set('type', projectType)
  if (query) parameters.set('q', query)
  if (sort) parameters.set('sort', sort)
  return parameters.size > 0 ? `#/projects?${parameters}` : '#/projects'
}

export function skillsTabRoute(tab: SkillsTab): string {
  return `#/skills?tab=${tab}`
}

export function skillRoute(skill?: SkillAddress): string {
  if (!skill) return '#/skills'
  const owner = skill.scope === 'project' && skill.project
  return `#/skills/${skill.scope}/${skill.name}${owner ? `?project=${encodeURIComponent(owner)}` : ''}`
}

export function pluginRoute(pluginId?: string, tab?: PluginsTab): string {
  return `#/plugins${pluginId ? `/${encodeURIComponent(pluginId)}` : ''}${tab ? `?tab=${tab}` : ''}`
}

export function pluginsTabRoute(tab: PluginsTab): string {
  return `#/plugins?tab=${tab}`
}

export function pluginsSectionRoute(section: PluginSection | keyof typeof PLUGIN_SECTION_ALIASES): string {
  return `#/plugins?section=${section}`
}

export function pluginBuilderRoute(sessionId: string, conversationId?: string): string {
  return `#/plugins/builder/${encodeURIComponent(sessionId)}${conversationPart(conversationId)}`
}

export function projectRoute(projectId: string, view?: ProjectView): string {
  return `#/projects/${encodeURIComponent(projectId)}${view ? '/design' : ''}`
}

export function conversationRoute(projectId: string, conversationId: string, view?: ProjectView): string {
  return `${projectRoute(projectId)}${conversationPart(conversationId)}${view ? '/design' : ''}`
}

export function communityRoute(): string {
  return '#/community/games'
}

// These ids come from the cloud, and `encodeURIComponent` throws on a lone surrogate.

export function communityGameRoute(gameId: string): string {
  return `#/community/games/${encodeURIComponent(gameId.toWellFormed())}`
}

export function creatorRoute(authorId: string): string {
  return `#/community/creators/${encodeURIComponent(authorId.toWellFormed())}`
}

function conversationPart(conversationId?: string) {
  return conversationId ? `/conversations/${encodeURIComponent(conversationId)}` : ''
}

/** The view in which a project opens that was just made. */
export function defaultProjectView(type: string): ProjectView | undefined {
  return type === 'general' ? 'design' : undefined
}

function decode(part: string | undefined) {
  return part && decodePercent(part)
}
