/*
 * Shows the market's plugins as sections of cards beside a rail of shelves. The shelves are built
 * twice: with the query for the cards and the counts, and without it for the rail's entries. Which
 * shelf is open belongs to the parent; the rail and the "show all" buttons just report a new id
 * through `onShelf`, and the next render picks the sections for it.
 */
import { useMemo } from 'react'
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { EmptyState } from '../../../ui/kit/messages.tsx'
import { PluginCard } from '../catalog/plugin-card.tsx'
import '../catalog/texts.ts'
import '../texts.ts'
import './discover.css'
import { ShelfGrid } from './shelf-grid.tsx'
import {
  findShelf,
  pluginFactLine,
  sectionLabel,
  shelfTitle,
  shelvesFor,
  visibleSections,
  type FilledSection,
  type FilledShelf,
} from './shelves.ts'
import './texts.ts'

/**
 * Up to this many plugins a section that shows all of its cards needs no button.
 */
const SHOW_ALL_MIN = 6

interface DiscoverBrowseProps {
  plugins: readonly ListedPlugin[]
  installed: ReadonlySet<string>
  /** Trimmed and in lower case. */
  query: string
  /** "all", or the id of a shelf or a section. */
  shelf: string
  onShelf: (shelf: string) => void
  onOpen: (pluginId: string) => void
}

export function DiscoverBrowse({ plugins, installed, query, shelf, onShelf, onOpen }: DiscoverBrowseProps) {
  const shelves = useMemo(() => shelvesFor(plugins, query), [plugins, query])
  const counts = useMemo(() => countPlugins(shelves), [shelves])
  const sections = visibleSections(shelves, shelf, query).filter((section) => section.plugins.length > 0)
  // Nothing matches on any shelf, so the rail goes as well. If only the open shelf is empty, the
  // rail stays below, so that the person can move to one with matches.
  if (counts.get('all') === 0) return <EmptyState fill title={t('plugins.noMatch')} />

  // The button shows only under "all", when the count exceeds the smaller of the given cards and
  // 6. With 9 of 9 given it shows, since 9 > 6; with 5 of 5 it doesn't; with 5 of which 3 are
  // given it does, since 5 > 3.
  const heading = ({ id, plugins: shown }: FilledSection) => {
    const count = counts.get(id)!
    return (
      <>
        <h2>{shelf === id || shelf === 'all' ? shelfTitle(id) : sectionLabel(id)}</h2>
        {shelf === 'all' && count > Math.min(shown.length, SHOW_ALL_MIN) && (
          <Button size="sm" variant="ghost" onClick={() => onShelf(id)}>
            {t('pluginCatalog.showAllInSection', { count })}
          </Button>
        )}
      </>
    )
  }
  const card = (plugin: ListedPlugin) => (
    <PluginCard
      key={plugin.id}
      plugin={plugin}
      installed={installed.has(plugin.id)}
      fact={pluginFactLine(plugin)}
      onOpen={() => onOpen(plugin.id)}
    />
  )
  return (
    <div className="discover-browse">
      <ShelfRail shelves={shelvesFor(plugins, '')} counts={counts} current={shelf} onChoose={onShelf} />
      {sections.length > 0 ? (
        <ShelfGrid sections={sections} heading={heading} card={card} />
      ) : (
        <EmptyState fill title={t('plugins.noMatch')} />
      )}
    </div>
  )
}

function countPlugins(shelves: FilledShelf[]) {
  // Shelves and sections share one map, so their ids must differ from each other and from "all".
  const places = shelves.flatMap((shelf) => [shelf, ...shelf.sections])
  const counts = new Map(places.map(({ id, plugins }) => [id, plugins.length]))
  // The set counts a plugin once even if it stands on several shelves: shelves of 5 and 4 with one
  // in common give 8, not 9.
  return counts.set('all', new Set(shelves.flatMap(({ plugins }) => plugins)).size)
}

interface ShelfRailProps {
  /** Without a query, so that the entries stay in place while the person types. */
  shelves: FilledShelf[]
  counts: Map<string, number>
  current: string
  onChoose: (id: string) => void
}

function ShelfRail({ shelves, counts, current, onChoose }: ShelfRailProps) {
  // `current` may name a section; its shelf then unfolds and is marked as containing the choice.
  const openShelf = findShelf(current)?.id
  const isFilled = ({ plugins }: FilledSection) => plugins.length > 0
  // An entry without matches is disabled rather than removed, which keeps the others from moving.
  // A click on the current entry does nothing.
  const entry = (id: string) => (
    <button
      type="button"
      className={classes(id === openShelf && id !== current && 'is-within')}
      aria-current={id === current || undefined}
      disabled={counts.get(id) === 0}
      onClick={() => id === current || onChoose(id)}
    >
      {sectionLabel(id)} <span>{counts.get(id)}</span>
    </button>
  )
  return (
    <nav className="discover-rail" aria-label={t('pluginCatalog.categoriesLabel')}>
      <ul>
        <li>{entry('all')}</li>
        {shelves.filter(isFilled).map(({ id, sections }) => {
          // The inner list needs two filled sections, as a single one would offer no choice. This
          // looks at the shelves without the query, so typing doesn't fold it.
          const filled = sections.filter(isFilled)
          return (
            <li key={id}>
              {entry(id)}
              {id === openShelf && filled.length > 1 && (
                <ul>
                  {filled.map((section) => (
                    <li key={section.id}>{entry(section.id)}</li>
                  ))}
                </ul>
              )}
            </li>
          )
        })}
      </ul>
    </nav>
  )
}
