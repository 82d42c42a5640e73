import type { ProviderKind, SettingsSection } from '../navigation/hash-routes.ts'
import type { SettingsPageProps } from '../navigation/page-props.ts'

/** The provider catalogue, or the page of the provider with this id. */
export type ProvidersView = { page: 'providers' } | { page: 'provider'; provider: string }

/** What the frame hands every section. Most take nothing of it. */
export interface SectionProps {
  /** The agent that the address names. */
  agent: string | undefined
  /** The filter that the provider catalogue starts with. */
  providerKind: ProviderKind | undefined
  providersView: ProvidersView
  onProvidersViewChange: (view: ProvidersView) => void
  /** Does what a click in the navigation does. */
  onOpenSection: (section: SettingsSection) => void
  /** Opens an agent's page, or without an id the overview of the agents. */
  onOpenAgent: (agent?: string) => void
  onOpenOnboarding: SettingsPageProps['onOpenOnboarding']
}
