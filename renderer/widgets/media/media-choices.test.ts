/*
 * Tests the pure helpers behind the media choices and the cloud allowance: grouping, catalogs per
 * audio usage, account matching, credit checks and number format. Plain objects stand for models
 * and connections, so nothing is rendered or requested.
 */
import { expect, test } from 'vitest'
import type { CloudQuota } from '#shared/media/model3d/cloud-models.ts'
import { cloudConnectionForAccount, formatQuotaAmount, hasEnoughCloudCredits } from './cloud-quota.ts'
import { audioUsageCatalog, groupChipOptions, mediaUsageLabel, modelKey } from './media-choices.ts'

test('options and notes stand with their group, in the order of first appearance', () => {
  const options: { group?: string; id: string }[] = [
    { group: 'P', id: 'a' },
    { id: 'b' },
    { group: 'Q', id: 'c' },
    { group: 'P', id: 'd' },
  ]
  // Names the same objects, so that the expected groups below can be read at a glance.
  const [a, b, c, d] = options
  const notes = [
    { group: 'R', message: 'x' },
    { group: 'P', message: 'y' },
  ]
  // P comes first and gathers `d` although Q began in between. The option without a group forms an
  // unnamed one, and R exists through its note alone.
  expect(groupChipOptions(options, notes)).toEqual([
    { name: 'P', options: [a, d], notes: ['y'] },
    { options: [b], notes: [] },
    { name: 'Q', options: [c], notes: [] },
    { name: 'R', options: [], notes: ['x'] },
  ])
})

test('each audio usage has its own models; speech begins with those that read a text', () => {
  const model = (id: string, produces: ('speech' | 'sound-effect' | 'music')[], readsText = false) => ({
    provider: 'p',
    id,
    capabilities: { produces, readsText },
  })
  const models = [
    model('A', ['speech']),
    model('B', ['speech'], true),
    model('C', ['sound-effect']),
    model('D', ['speech', 'music'], true),
    model('E', []),
  ]
  // A model that the list doesn't contain.
  const gone = { provider: 'p', id: 'gone' }
  const ids = (usage: 'speech' | 'sound-effect' | 'music') =>
    audioUsageCatalog({ models }, usage).models.map(({ id }) => id)
  // B and D read a text and so precede A, each part keeping its order. D serves two usages, and E,
  // which produces nothing, appears in none.
  expect([ids('speech'), ids('music'), ids('sound-effect')]).toEqual([['B', 'D', 'A'], ['D'], ['C']])
  // A default that is missing from the models is kept, so that the select can name it as
  // unavailable.
  expect(audioUsageCatalog({ models, defaultModels: { music: gone } }, 'music').defaultModel).toEqual(gone)
  // The key is JSON, so a quote in an id is escaped and can't blur the border between provider and
  // id.
  expect(modelKey({ ...gone, id: 'a"b' })).toBe('["p","a\\"b"]')
  expect(mediaUsageLabel('sound-effect')).toBe('Sound effects')
})

test('an allowance counts for the account it belongs to', () => {
  const ready = { availability: 'ready', userId: 'u1' }
  expect(cloudConnectionForAccount(undefined, 'u1')).toBeUndefined()
  expect(cloudConnectionForAccount(ready, undefined)).toEqual({ availability: 'sign_in_required' })
  // `toBe` expects the very same object back, not a copy.
  expect(cloudConnectionForAccount(ready, 'u1')).toBe(ready)
  expect(cloudConnectionForAccount(ready, 'u2')).toMatchObject({ availability: 'unavailable' })
})

// 0.1 + 0.2 is slightly above 0.3 and must still be covered. The next two rows lie on either side
// of the tolerance for a limit of 100, and an unknown remainder covers nothing.
test.each([
  [0.3, null, 0.1 + 0.2, true],
  [99.99999999999999, 100, 100, true],
  [99.9999999999999, 100, 100, false],
  [null, 100, 1, false],
])('%s of %s credits for %s: %s', (remaining, limit, cost, isEnough) => {
  const quota: CloudQuota = {
    provider: 'cloud',
    availability: 'ready',
    unit: 'credits',
    personal: { remaining, limit, reserved: 0, resetsAt: 0 },
  }
  expect(hasEnoughCloudCredits({ availability: 'ready', quota }, cost)).toBe(isEnough)
})

test('amounts are short', () => {
  // Three decimals at most, rounded, with no zeros added to fill them.
  expect([1234.5678, 0.5, 2].map(formatQuotaAmount)).toEqual(['1,234.568', '0.5', '2'])
})
