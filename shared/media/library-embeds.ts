/** The hosts whose pages a plugin's results may embed: those of its `capabilities.network` entries on the HTTPS port. */
export function libraryEmbedHosts(network: readonly string[]): string[] {
  const hosts = network.map((entry) => entry.replace(/:443$/, '')).filter((host) => !/:\d+$/.test(host))
  return [...new Set(hosts)]
}

/** The normalised address of a result's embedded page, or `undefined` when its source may not show that page. */
export function embedOf(embed: string | undefined, hosts: readonly string[] = []): string | undefined {
  const url = secureUrl(embed ?? '')
  return url && url.port === '' && hosts.includes(url.hostname) ? url.href : undefined
}

/** The origin that the interface registers with the desktop shell before it loads an embedded page. */
export function embedOrigin(address: string): string | undefined {
  return secureUrl(address)?.origin
}

/** Keeps a frame that shows an embedded site on that site. Frames on other origins are not governed by this rule. */
export function embedNavigationAllowed(
  current: string,
  target: string,
  origins: ReadonlySet<string>,
): boolean {
  const origin = URL.parse(current)?.origin
  if (origin === undefined || !origins.has(origin)) return true
  return URL.parse(target)?.origin === origin
}

function secureUrl(address: string) {
  const url = URL.parse(address)
  return url?.protocol === 'https:' && !url.username && !url.password ? url : undefined
}
