import type { MediaKind } from '#shared/media/media-files.ts'
import { t } from '../../../i18n/translate.ts'
import { SearchInput } from '../../../ui/kit/fields.tsx'
import { CategoryMark } from '../../../ui/kit/marks.tsx'
import { Select } from '../../../ui/kit/select.tsx'
import { Tabs } from '../../../ui/kit/tabs.tsx'
import type { AssetOrigin, AssetPurpose } from '../../../widgets/media/assets/asset.ts'
import type { AssetFilters } from '../../../widgets/media/assets/filter-assets.ts'
import { ASSET_SORT_ORDERS, type AssetSortOrder } from '../../../widgets/media/assets/sort-assets.ts'
import '../../../widgets/media/assets/texts.ts'
import './texts.ts'

export type KindChoice = MediaKind | 'all'

interface Choice<Value> {
  value: Value
  onChange: (value: Value) => void
}

interface KindTabsProps extends Choice<KindChoice> {
  kinds: readonly MediaKind[]
  count?: (choice: KindChoice) => number
}

export function KindTabs({ kinds, count, ...choice }: KindTabsProps) {
  const tabs = (['all', ...kinds] as const).map((value) => ({
    value,
    label: t(`assets.filter.${value}`),
    icon: value !== 'all' && <CategoryMark category={value} />,
    count: count?.(value),
  }))
  return <Tabs variant="pills" label={t('assets.mediaTypes')} tabs={tabs} {...choice} />
}

export function AssetSearch(choice: Choice<string>) {
  return <SearchInput size="sm" label={t('assets.search')} placeholder={t('assets.search')} {...choice} />
}

export function AssetSortSelect(choice: Choice<AssetSortOrder>) {
  const options = ASSET_SORT_ORDERS.map((value) => ({ value, label: t(`libraryFilters.sortBy.${value}`) }))
  return <Select size="sm" label={t('libraryFilters.sort')} options={options} {...choice} />
}

interface LibraryFiltersProps {
  /** What occurs among the assets. */
  origins: ReadonlySet<AssetOrigin | undefined>
  purposes: ReadonlySet<AssetPurpose>
  filters: AssetFilters
  onChange: (filters: AssetFilters) => void
}

/** Source and use are offered only where they would tell assets apart, or are set. */
export function LibraryFilters({ origins, purposes, filters, onChange }: LibraryFiltersProps) {
  const { origin = 'all', purpose = 'all', period = 'all' } = filters
  return (
    <>
      {(origins.size > 1 || origin !== 'all') && (
        <Select
          size="sm"
          label={t('libraryFilters.source')}
          value={origin}
          options={[
            { value: 'all', label: t('libraryFilters.allSources') },
            { value: 'generated', label: t('libraryFilters.generated') },
            { value: 'uploaded', label: t('libraryFilters.uploaded') },
            { value: 'workspace', label: t('libraryFilters.projectFiles') },
            ...(origins.has('builtin')
              ? [{ value: 'builtin' as const, label: t('libraryFilters.builtIn') }]
              : []),
          ]}
          onChange={(value) => onChange({ ...filters, origin: value })}
        />
      )}
      {(purposes.size > 1 || purpose !== 'all') && (
        <Select
          size="sm"
          label={t('libraryFilters.use')}
          value={purpose}
          options={[
            { value: 'all', label: t('libraryFilters.allUses') },
            { value: 'asset', label: t('libraryFilters.assets') },
            { value: 'reference', label: t('libraryFilters.references') },
          ]}
          onChange={(value) => onChange({ ...filters, purpose: value })}
        />
      )}
      <Select
        size="sm"
        label={t('libraryFilters.modified')}
        value={period}
        options={[
          { value: 'all', label: t('libraryFilters.anyTime') },
          { value: 'today', label: t('libraryFilters.today') },
          { value: 'week', label: t('libraryFilters.pastWeek') },
          { value: 'month', label: t('libraryFilters.pastMonth') },
        ]}
        onChange={(value) => onChange({ ...filters, period: value })}
      />
    </>
  )
}
