import type { ComponentType } from 'react'
import type { SettingsSection } from '../navigation/hash-routes.ts'
import { lazyPart } from '../ui/behavior/lazy-part.tsx'
import { GeneralSection } from './general/general-section.tsx'
import type { SectionProps } from './section-props.ts'

/** General comes with the page, which opens on it. Every other section loads when it is first shown. */
export const SECTIONS: Record<SettingsSection, ComponentType<SectionProps>> = {
  general: GeneralSection,
  appearance: lazyPart(async () => (await import('./appearance/appearance-section.tsx')).AppearanceSection),
  agents: lazyPart(async () => (await import('./agents/agents-section.tsx')).AgentsSection),
  providers: lazyPart(async () => (await import('./providers/providers-section.tsx')).ProvidersSection),
  'web-search': lazyPart(async () => (await import('./web-search/web-search-section.tsx')).WebSearchSection),
  usage: lazyPart(async () => (await import('./usage/usage-stats.tsx')).UsageStats),
  network: lazyPart(async () => (await import('./network/network-section.tsx')).NetworkSection),
  connections: lazyPart(
    async () => (await import('./connections/connections-section.tsx')).ConnectionsSection,
  ),
  'mcp-server': lazyPart(async () => (await import('./mcp-server/mcp-server-section.tsx')).McpServerSection),
  account: lazyPart(async () => (await import('./account/account-section.tsx')).AccountSection),
  billing: lazyPart(async () => (await import('./account/account-section.tsx')).BillingSection),
  about: lazyPart(async () => (await import('./about/about-section.tsx')).AboutSection),
}
