/*
 * Shows the market as filterable cards and opens one of them in a dialog. SkillDiscover first
 * deals with loading, errors and a market that is off or out of reach; MarketBrowser then derives
 * the cards from the listing, the query and its own category. What is open belongs to the parent:
 * clicks, steps and links go through onOpen, and the new item comes back as opened. The dialog
 * looks that item up in the listing again, so one that isn't listed shows nothing.
 */
import { useState, type ReactNode } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { SkillMarketListing, SkillTarget } from '#shared/skills/api.ts'
import { t } from '../../../i18n/translate.ts'
import { SearchIcon, SkillIcon, WarningIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { FilterChips } from '../../../ui/kit/choices.tsx'
import { Alert, EmptyState } from '../../../ui/kit/messages.tsx'
import { DiscoverDialog } from '../../../ui/overlays/discover-dialog.tsx'
import { humanizeId } from '../../../widgets/composer/mentions/humanize-id.ts'
import { PluginsLoadingRow } from '../../plugins/page-states.tsx'
import { MarketCover } from './market-cover.tsx'
import { MarketCollectionView, MarketSkillView } from './market-pages.tsx'
import {
  categoryNames,
  collectionSkills,
  marketCards,
  marketItemOf,
  type MarketCardItem,
  type MarketItem,
} from './market.ts'
import './skill-discover.css'
import '../texts.ts'

interface SkillDiscoverProps {
  /** `undefined` until it has loaded. */
  listing: SkillMarketListing | undefined
  error: string | undefined
  /** The names of all installed Skills. */
  installed: ReadonlySet<string>
  projects: readonly ProjectRecord[]
  /** Trimmed and in lower case. */
  query: string
  opened: MarketItem | undefined
  /**
   * Undefined closes the dialog.
   */
  onOpen: (item: MarketItem | undefined) => void
  onRetry: () => void
  /**
   * For a whole collection, the name is the first one that was installed.
   */
  onInstalled: (name: string, target: SkillTarget) => void
  /** Other ways to get Skills, for a market that is off. */
  otherWays: ReactNode
}

/** The Skills market. */
export function SkillDiscover(props: SkillDiscoverProps) {
  const { listing, error, onRetry, otherWays } = props
  const retry = <Button onClick={onRetry}>{t('common.retry')}</Button>
  // The error counts only while there is no listing; with both, the market stays on show.
  if (!listing) {
    if (error) return <Alert tone="danger" title={error} action={retry} />
    return <PluginsLoadingRow label={t('skills.loading')} />
  }
  switch (listing.status) {
    case 'off':
      return (
        <EmptyState
          fill
          icon={<SkillIcon size="lg" />}
          title={t('skillDiscover.off')}
          description={t('skillDiscover.offHint')}
          action={otherWays}
        />
      )
    case 'unavailable':
      return (
        <EmptyState
          fill
          icon={<WarningIcon size="lg" />}
          title={t('skillDiscover.unavailable')}
          description={t('skillDiscover.unavailableHint')}
          action={retry}
        />
      )
    case 'ok':
      // Passing listing after the spread narrows its type, so MarketBrowser needn't handle
      // undefined.
      return <MarketBrowser {...props} listing={listing} />
  }
}

/**
 * Stands for no category among the chips, whose values are strings. It is turned back into
 * undefined on change.
 */
const ALL = ''

function MarketBrowser(props: SkillDiscoverProps & { listing: SkillMarketListing }) {
  const { listing, installed, projects, query, opened, onOpen, onInstalled } = props
  // The last pressed value wins: ALL followed by art gives art, while art followed by ALL, or an
  // empty list, gives undefined and lifts the filter.
  const [category, setCategory] = useState<string>()
  // The dialog gets this same list, so stepping through it follows the current filter and order.
  const cards = marketCards(listing, query, category)
  const used = new Set(listing.skills.flatMap(({ categories }) => categories))
  // Categories that no Skill uses get no chip, as choosing one would leave no cards.
  const categories = listing.categories.filter(({ id }) => used.has(id))
  return (
    <>
      {listing.stale && <Alert title={t('skillDiscover.stale')} />}
      {categories.length > 0 && (
        <FilterChips
          label={t('skillDiscover.categories')}
          value={[category ?? ALL]}
          options={[
            { value: ALL, label: t('skillDiscover.all') },
            ...categories.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onChange={(pressed) => setCategory(pressed.at(-1) || undefined)}
        />
      )}
      {cards.length === 0 && <EmptyState fill icon={<SearchIcon size="lg" />} title={t('skills.noMatch')} />}
      <ul className="skill-cards">
        {cards.map((card) => {
          // Its JSON serves as the key and contains the kind, so a collection and a Skill both
          // called levels don't clash.
          const item = marketItemOf(card)
          return (
            <MarketCard
              key={JSON.stringify(item)}
              {...cardTexts(card, listing, installed)}
              onOpen={() => onOpen(item)}
            />
          )
        })}
      </ul>
      {opened && (
        <MarketDialog
          listing={listing}
          installed={installed}
          projects={projects}
          cards={cards}
          opened={opened}
          onOpen={onOpen}
          onInstalled={onInstalled}
        />
      )}
    </>
  )
}

/**
 * Brings both kinds of card to the same props. A collection passes no motion, and it counts as
 * installed only when each of its Skills is: one of two leaves the mark off.
 */
function cardTexts(card: MarketCardItem, listing: SkillMarketListing, installed: ReadonlySet<string>) {
  if ('skill' in card) {
    const { skill } = card
    return {
      title: humanizeId(skill.name),
      description: skill.description,
      cover: skill.cover,
      motion: skill.motion,
      meta: categoryNames(skill, listing),
      installed: installed.has(skill.name),
    }
  }
  // Takes the whole collection, even when the search matched just one of its Skills.
  const skills = collectionSkills(card.collection, listing)
  return {
    title: card.collection.title,
    description: card.collection.description,
    cover: card.collection.cover,
    meta: t('skills.count', { count: skills.length }),
    installed: skills.every(({ name }) => installed.has(name)),
  }
}

interface MarketCardProps {
  title: string
  description: string
  cover?: string
  motion?: string
  meta: string
  installed: boolean
  onOpen: () => void
}

function MarketCard({ title, description, cover, motion, meta, installed, onOpen }: MarketCardProps) {
  // Kept apart from focused, so that moving the pointer away doesn't stop the motion on a card
  // that still has the focus. Motion is passed on only while either holds, so a resting card
  // doesn't request its file.
  const [hovered, setHovered] = useState(false)
  const [focused, setFocused] = useState(false)
  const facts = [meta, installed && t('skillDiscover.installed')].filter(Boolean).join(' · ')
  return (
    <li>
      <button
        type="button"
        className="skill-card"
        onClick={onOpen}
        onPointerEnter={() => setHovered(true)}
        onPointerLeave={() => setHovered(false)}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
      >
        <MarketCover cover={cover} motion={hovered || focused ? motion : undefined} />
        <span className="skill-card-text">
          <strong title={title}>{title}</strong>
          {facts && <small>{facts}</small>}
          <span>{description}</span>
        </span>
      </button>
    </li>
  )
}

interface MarketDialogProps extends Pick<
  SkillDiscoverProps,
  'installed' | 'projects' | 'onOpen' | 'onInstalled'
> {
  listing: SkillMarketListing
  cards: readonly MarketCardItem[]
  opened: MarketItem
}

function MarketDialog({ cards, opened, onOpen, onInstalled, ...market }: MarketDialogProps) {
  // listing stays in market too, as both pages get it through the spread.
  const { listing } = market
  const collection =
    'collection' in opened ? listing.collections.find(({ id }) => id === opened.collection) : undefined
  const skill = 'skill' in opened ? listing.skills.find(({ name }) => name === opened.skill) : undefined
  // The opened item may be missing from the listing, for example after a reload.
  if (!collection && !skill) return null

  // Compares by identity, which works because the cards hold the listing's own objects. A Skill
  // reached through a link may have no card, for example one inside a listed collection; position
  // is then -1. Steps index cards directly, so the dialog must keep them within the list.
  const position = cards.findIndex((card) =>
    'collection' in card ? card.collection === collection : card.skill === skill,
  )
  return (
    <DiscoverDialog
      label={collection ? collection.title : humanizeId(skill!.name)}
      position={position}
      total={cards.length}
      onStep={(step) => onOpen(marketItemOf(cards[position + step]!))}
      onClose={() => onOpen(undefined)}
    >
      {collection && (
        <MarketCollectionView
          key={collection.id}
          {...market}
          collection={collection}
          onInstalled={onInstalled}
        />
      )}
      {skill && (
        <MarketSkillView
          key={skill.name}
          {...market}
          skill={skill}
          hero
          onOpenCollection={(id) => onOpen({ collection: id })}
          onOpenSkill={(name) => onOpen({ skill: name })}
          onInstalled={(target) => onInstalled(skill.name, target)}
        />
      )}
    </DiscoverDialog>
  )
}
