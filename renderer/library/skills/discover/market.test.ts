/*
 * Checks the search, order and grouping of the market on a tiny listing in which the collection
 * and its lead share the name levels. The cases work on plain data without rendering.
 */
import { expect, test } from 'vitest'
import type { MarketSkill, SkillMarketListing } from '#shared/skills/api.ts'
import { groupByCollection, type LibrarySkill } from '../installed/inventory.ts'
import { collectionSkills, marketCards, marketItemOf } from './market.ts'

const skill = (name: string, collection?: string, categories = ['art']): MarketSkill => ({
  name,
  description: `About ${name}`,
  categories,
  collection,
  scripts: false,
  size: 1,
  version: '1',
})

const levels = { id: 'levels', title: 'Whole worlds', description: 'From a sketch', skills: [] }
/**
 * light stands before levels here, so the lead comes first only if collectionSkills moves it.
 */
const listing: SkillMarketListing = {
  status: 'ok',
  categories: [],
  collections: [levels],
  skills: [
    skill('light', 'levels'),
    skill('ui-hud', undefined, ['code']),
    skill('levels', 'levels'),
    skill('sketch'),
  ],
}

// sketch finds the collection through its description but ranks it below the Skill with the word
// in its title. worlds finds it by title, yet not with a category set, as then only its Skills
// count.
test.each([
  { query: '', category: undefined, cards: ['levels', 'ui-hud', 'sketch'] },
  { query: 'sketch', category: undefined, cards: ['sketch', 'levels'] },
  { query: 'light', category: undefined, cards: ['levels'] },
  { query: 'ui hud', category: undefined, cards: ['ui-hud'] },
  { query: 'worlds', category: undefined, cards: ['levels'] },
  { query: 'worlds', category: 'art', cards: [] },
  { query: '', category: 'code', cards: ['ui-hud'] },
])('"$query" in category $category finds $cards', ({ query, category, cards }) => {
  const found = marketCards(listing, query, category).map(marketItemOf)
  // Object.values reduces an item to its id, so collections and Skills compare as plain strings.
  expect(found.flatMap((item) => Object.values(item))).toEqual(cards)
})

test('a collection begins with its lead, and is a group once several of its Skills are installed', () => {
  expect(collectionSkills(levels, listing).map(({ name }) => name)).toEqual(['levels', 'light'])

  const installed = (name: string, collection?: string): LibrarySkill => ({
    ...skill(name, collection),
    scope: 'global',
    readme: false,
  })
  const [jump, light, hud, lead, sky] = [
    installed('jump', 'moves'),
    installed('light', 'levels'),
    installed('hud'),
    installed('levels', 'levels'),
    installed('sky', 'other-kit'),
  ]
  // jump is the only installed Skill of moves and stays single. other-kit isn't among the known
  // collections, so its title is made from the id, while levels takes its title from the record.
  expect(groupByCollection([jump, light, hud, lead, sky, installed('sea', 'other-kit')], [levels])).toEqual([
    { collection: 'other-kit', title: 'Other Kit', skills: [sky, installed('sea', 'other-kit')] },
    { collection: 'levels', title: 'Whole worlds', skills: [lead, light] },
    jump,
    hud,
  ])
})
