import { expect, test } from 'vitest'
import { changelogEntries } from './changelog-entries.ts'

const releases = [9, 8, 7, 6, 5, 4, 3, 2].map((number) => ({
  version: `${number}`,
  date: `day ${number}`,
  notes: 'shipped',
}))

test.each([
  { current: '9', versions: '9 8 7 6 5 4', open: releases[0] },
  { current: '2', versions: '9 8 7 6 5 4 2', open: releases[7] },
  { current: '10', versions: '10 9 8 7 6 5', open: { version: '10', notes: '' } },
  { current: '9', update: { version: '9', notes: 'feed' }, versions: '9 8 7 6 5 4', open: releases[0] },
  {
    current: '9',
    update: { version: '10', notes: '' },
    versions: '10 9 8 7 6 5',
    open: { version: '10', notes: '' },
  },
  { current: '5', update: { version: '7', notes: '' }, versions: '7 9 8 6 5 4', open: releases[2] },
  {
    current: '5',
    update: { version: '7', notes: 'feed' },
    versions: '7 9 8 6 5 4',
    open: { ...releases[2], notes: 'feed' },
  },
])('running $current with the update $update shows $versions', ({ current, update, versions, open }) => {
  const { shown, openVersion, hasMore } = changelogEntries({
    releases,
    currentVersion: current,
    availableRelease: update,
  })
  expect(shown.map(({ version }) => version).join(' ')).toBe(versions)
  expect(shown.find(({ version }) => version === openVersion)).toEqual(open)
  expect(hasMore).toBe(true)
})
