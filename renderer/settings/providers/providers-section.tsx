/*
 * Switches between the catalogue and one provider's page, as the view from the parent says.
 * Opening a provider and going back both only report a new view to that parent, while the filter
 * is the one state held here.
 */
import { useState } from 'react'
import { lazyPart } from '../../ui/behavior/lazy-part.tsx'
import type { SectionProps } from '../section-props.ts'
import type { CatalogueFilter } from './catalogue/catalogue-view.ts'
import { ProviderCatalogue } from './catalogue/provider-catalogue.tsx'

const ProviderPage = lazyPart(async () => (await import('./pages/provider-page.tsx')).ProviderPage)

/** The catalogue, or one provider's page. The filter is kept here, so that it survives a visit to a page. */
export function ProvidersSection({
  providersLink: link,
  providersView: view,
  onProvidersViewChange,
  onOpenAgent,
}: SectionProps) {
  // The filter is stored with the link it was picked under. The comparison below is by identity,
  // so a new link object drops the pick and its own kind, or all, applies again.
  const [picked, setPicked] = useState<{ link: typeof link; filter: CatalogueFilter }>()
  if (view.page === 'provider') {
    return (
      <ProviderPage
        key={view.provider.id}
        provider={view.provider}
        onBack={() => onProvidersViewChange({ page: 'providers' })}
        onOpenAgents={() => onOpenAgent()}
      />
    )
  }
  return (
    <ProviderCatalogue
      filter={picked?.link === link ? picked.filter : (link.kind ?? 'all')}
      onFilterChange={(filter) => setPicked({ link, filter })}
      onOpen={(provider) => onProvidersViewChange({ page: 'provider', provider })}
      onOpenAgent={onOpenAgent}
    />
  )
}
