import type { ListedPlugin, MarketListing } from '#shared/plugins/market/listing.ts'

export function listedPlugin(id: string, fields: Partial<ListedPlugin> = {}): ListedPlugin {
  return {
    id,
    version: '1.0.0',
    displayName: id,
    description: 'Makes one part of a game easier, and says so in a sentence that takes two lines.',
    asks: [],
    adds: { panels: 1 },
    size: 4096,
    repository: 'https://github.com/acme/plugins',
    sourceVerified: true,
    featured: false,
    ...fields,
  }
}

const KINDS: Partial<ListedPlugin>[] = [
  { categories: ['art'] },
  { categories: ['testing'] },
  { adds: { providers: 1 }, providerKinds: ['image', 'video'] },
  { categories: ['story'] },
]

/** Plugins on three shelves, each with an icon and a screenshot. */
export function sampleListing(count: number): MarketListing {
  const plugins = Array.from({ length: count }, (_, at) =>
    listedPlugin(`acme/plugin-${at}`, {
      displayName: `Plugin ${at}`,
      icon: `icons/${at}.png`,
      screenshots: [{ path: `shots/${at}.png` }],
      ...KINDS[at % KINDS.length],
    }),
  )
  return { status: 'ready', plugins, blocked: [] }
}
