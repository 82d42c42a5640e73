/** The GitHub organisation whose releases the application's own plugins come from. */
export const BRIVALTO_GITHUB_OWNER = 'Kestrune'

/** Older installs of the application's own plugins came from these; both count as one registry. */
export const PLUGIN_NPM_REGISTRIES = ['npmjs', 'npmmirror'] as const

/** The person's setting for where a market plugin is downloaded from. */
export const PLUGIN_DOWNLOAD_SOURCES = ['auto', 'github', 'mirror', 'proxy'] as const
export type PluginDownloadSource = (typeof PLUGIN_DOWNLOAD_SOURCES)[number]

export const NPM_PLUGIN_PACKAGE = /^@([a-z0-9-]+)\/([a-z0-9][a-z0-9._-]*)$/

const MAINLAND_TIME_ZONES = new Set([
  'Asia/Shanghai',
  'Asia/Chongqing',
  'Asia/Chungking',
  'Asia/Harbin',
  'Asia/Urumqi',
  'Asia/Kashgar',
  'PRC',
])

/** The ids that an npm package may hold; the second is the one to suggest. Callers test them with `isPluginId`. */
export function npmPackagePluginIds(packageName: string): [string, string] | undefined {
  const [, scope, name] = NPM_PLUGIN_PACKAGE.exec(packageName) ?? []
  if (!scope || !name) return undefined
  return [`${scope}/${name}`, `${scope}/${name.replace(/^brivalto-plugin-/, '')}`]
}

/** `repository` is "owner/repo". */
export function isOfficialRepository(repository: string): boolean {
  return repository.toLowerCase().startsWith(`${BRIVALTO_GITHUB_OWNER.toLowerCase()}/`)
}

interface Origin {
  type: string
  repository?: string
  package?: string
  registry?: string
}

/** Whether a release from `repository` continues an installed plugin, which then keeps its settings and grants. */
export function releaseJoins(origin: Origin | undefined, repository: string): boolean {
  if (origin?.type === 'github') return origin.repository?.toLowerCase() === repository.toLowerCase()
  // Our own plugins came from npm. Legacy: before beta.5.11.
  return (
    origin?.type === 'npm' &&
    origin.package?.startsWith('@brivalto/') === true &&
    PLUGIN_NPM_REGISTRIES.some((registry) => registry === origin.registry) &&
    isOfficialRepository(repository)
  )
}

/** Where to try a release's download, in order. "proxy" is the person's prefix before the GitHub address. */
export function pluginDownloadOrder(
  setting: PluginDownloadSource,
  { isOnGitHub, language, timeZone }: { isOnGitHub: boolean; language?: string; timeZone: string },
): Exclude<PluginDownloadSource, 'auto'>[] {
  if (!isOnGitHub) return ['mirror']
  if (setting !== 'auto') return [setting]
  return language === 'zh-CN' || MAINLAND_TIME_ZONES.has(timeZone)
    ? ['mirror', 'github']
    : ['github', 'mirror']
}
