/*
 * Turns the market's flat list of Skills into cards, filtered by query and category. marketCards
 * decides which collections and loose Skills appear and in what order, and marketItemOf reduces a
 * card to the id by which it is opened.
 */
import type { MarketSkill, MarketSkillCollection, SkillMarketListing } from '#shared/skills/api.ts'
import { humanizeId } from '../../../widgets/composer/mentions/humanize-id.ts'
import { leadFirst, matchesSkill } from '../installed/inventory.ts'

/** What is open in Discover: a collection, or one Skill. */
export type MarketItem = { collection: string } | { skill: string }

export type MarketCardItem = { collection: MarketSkillCollection } | { skill: MarketSkill }

/** A collection's Skills, its lead first. */
export function collectionSkills({ id }: MarketSkillCollection, listing: SkillMarketListing): MarketSkill[] {
  return leadFirst(
    listing.skills.filter(({ collection }) => collection === id),
    id,
  )
}

export function categoryNames({ categories }: MarketSkill, listing: SkillMarketListing): string {
  // An id that the listing doesn't name is shown as it is.
  return categories.map((id) => listing.categories.find((known) => known.id === id)?.name ?? id).join(' · ')
}

/** The collections, then the Skills that belong to none of them; those with the query in their title first. `query` is trimmed and in lower case. */
export function marketCards(
  listing: SkillMarketListing,
  query: string,
  category: string | undefined,
): MarketCardItem[] {
  // For a collection, one and the same Skill must meet both conditions.
  const isShown = (skill: MarketSkill) =>
    matchesSkill(skill, query) && (category === undefined || skill.categories.includes(category))
  // With a category set, the collection's own words don't count, or it could appear without a
  // Skill of that category.
  const isNamed = ({ title, description }: MarketSkillCollection) =>
    category === undefined && query !== '' && `${title} ${description}`.toLowerCase().includes(query)
  // A Skill whose collection isn't listed gets a card of its own instead of vanishing.
  const collections = new Set(listing.collections.map(({ id }) => id))
  const cards = [
    ...listing.collections
      .filter((collection) => collectionSkills(collection, listing).some(isShown) || isNamed(collection))
      .map((collection) => ({ collection })),
    ...listing.skills
      .filter((skill) => !collections.has(skill.collection ?? '') && isShown(skill))
      .map((skill) => ({ skill })),
  ]
  const isTitled = (card: MarketCardItem) => {
    const title = 'collection' in card ? card.collection.title : humanizeId(card.skill.name)
    return title.toLowerCase().includes(query)
  }
  // Two filters keep the order within each half. An empty query is in every title, so nothing
  // moves.
  return [...cards.filter(isTitled), ...cards.filter((card) => !isTitled(card))]
}

export function marketItemOf(card: MarketCardItem): MarketItem {
  return 'collection' in card ? { collection: card.collection.id } : { skill: card.skill.name }
}
