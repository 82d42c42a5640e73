/*
 * Draws the controls for sorting, period and search of the community's games. They keep no filter
 * state: each change hands `onChange` a full copy of `value` with one field replaced, so the owner
 * must pass the new filters back in for a choice to show.
 */
import type { ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { FilterChips } from '../../ui/kit/choices.tsx'
import { SearchInput } from '../../ui/kit/fields.tsx'
import { Select } from '../../ui/kit/select.tsx'
import type { CommunityFilters } from './game-filters.ts'
import './texts.ts'

interface FilterProps {
  value: CommunityFilters
  onChange: (filters: CommunityFilters) => void
}

/**
 * Without a `count` there is no status element; a count of 0 is still announced.
 */
interface CommunityFilterBarProps extends FilterProps {
  /** The number of games shown, for screen readers. */
  count?: number
  children: ReactNode
}

export function CommunityFilterBar({ value, onChange, count, children }: CommunityFilterBarProps) {
  // The chips report a list, but one sort applies at a time. From `latest`, a report of `latest`
  // and `views` gives `views`; an empty one, after deselecting, keeps `latest`.
  return (
    <div className="community-filters">
      <FilterChips
        label={t('community.sortBy')}
        options={[
          { value: 'latest', label: t('community.latestListed') },
          { value: 'views', label: t('community.mostViewed') },
          { value: 'likes', label: t('community.mostLiked') },
        ]}
        value={[value.sort]}
        onChange={(sorts) =>
          onChange({ ...value, sort: sorts.find((sort) => sort !== value.sort) ?? value.sort })
        }
      />
      {count !== undefined && (
        <span className="visually-hidden" role="status">
          {t('community.gameCount', { count })}
        </span>
      )}
      <div className="community-filters-end">
        <Select
          label={t('community.firstListed')}
          value={value.period}
          options={[
            { value: 'all', label: t('community.anyTime') },
            { value: 'week', label: t('community.pastWeek') },
            { value: 'month', label: t('community.pastMonth') },
          ]}
          onChange={(period) => onChange({ ...value, period })}
        />
        {children}
      </div>
    </div>
  )
}

/**
 * The default placeholder is looked up at each render, so it follows a change of language.
 */
export function CommunitySearchField({
  value,
  onChange,
  placeholder = t('community.searchPlaceholder'),
}: FilterProps & { placeholder?: string }) {
  return (
    <SearchInput
      label={t('community.search')}
      placeholder={placeholder}
      value={value.search}
      onChange={(search) => onChange({ ...value, search })}
    />
  )
}
