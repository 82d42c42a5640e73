import type { ProviderSummary } from '#shared/models/provider-views.ts'
import type { SettingsSection } from '../navigation/hash-routes.ts'
import type { SettingsPageProps } from '../navigation/page-props.ts'

/** The provider catalogue, or one provider's page. */
export type ProvidersView = { page: 'providers' } | { page: 'provider'; provider: ProviderSummary }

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
