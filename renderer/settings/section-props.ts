import type { ProviderSummary } from '#shared/models/provider-views.ts'
import type { ProviderKind } from '#shared/plugins/plugin-roles.ts'
import type { SettingsSection } from '../navigation/hash-routes.ts'

/** The provider catalogue, or one provider's page. */
export type ProvidersView = { page: 'providers' } | { page: 'provider'; provider: ProviderSummary }

export interface SettingsPageProps {
  section: SettingsSection
  agent?: string
  /** The route as it was opened; its kind is where the list of providers begins. */
  providersLink: { kind?: ProviderKind }
  onSectionChange: (section: SettingsSection, agent?: string) => void
  onLeave: () => void
  onOpenOnboarding: (step?: 'welcome' | 'connect') => void
}

/** What the frame hands every section. Most take nothing of it. */
export interface SectionProps {
  /** The agent that the address names. */
  agent: string | undefined
  /** Its `kind` is the provider catalogue's filter. Every navigation gives a new object. */
  providersLink: SettingsPageProps['providersLink']
  providersView: ProvidersView
  onProvidersViewChange: (view: ProvidersView) => void
  /** Does what a click in the navigation does. */
  onOpenSection: (section: SettingsSection) => void
  /** Opens an agent's page, or without an id the overview of the agents. */
  onOpenAgent: (agent?: string) => void
  onOpenOnboarding: SettingsPageProps['onOpenOnboarding']
}
