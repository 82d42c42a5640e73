/*
 * Tests the order of the sidebar's projects against a fake `localStorage` backed by a map. Each
 * test opens a fresh copy of the store with a chosen stored value, hands it project lists and
 * reads the order back as joined ids.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'

const KEY = 'brivalto-sidebar-projects'
const stored = new Map<string, string>()

beforeEach(() => {
  vi.resetModules() // the stores live as long as a window
  stored.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
})

/**
 * Later ids get later dates, so newcomers sort in reverse: `d` comes before `c`. The date pattern
 * holds for up to nine ids.
 */
const projects = (...ids: string[]) =>
  ids.map((id, at) => ({ id, updatedAt: `2026-01-0${at + 1}` })) as ProjectRecord[]

async function open(value?: object) {
  // Must come before the import, because the store reads storage while its module loads.
  if (value) stored.set(KEY, JSON.stringify(value))
  const sidebar = await import('./sidebar-projects.ts')
  const order = () => sidebar.SidebarProjectsStore.getState().order.join('')
  return { ...sidebar, order }
}

test('new projects come first, the person’s order of the others stays', async () => {
  // 7 is not an offered count, so the store falls back to the 8 expected below.
  const { syncSidebarProjects, order } = await open({ version: 1, order: ['b', 'a'], visible: 7 })
  syncSidebarProjects(projects('a', 'b', 'c', 'd'))
  expect(order()).toBe('dcba')
  syncSidebarProjects(projects('a'))
  expect(JSON.parse(stored.get(KEY)!)).toEqual({ version: 1, order: ['a'], visible: 8 })
})

test.each([
  { moved: 'c', before: 'a', order: 'cabdefg' },
  { moved: 'b', before: null, order: 'acdebfg' },
  { moved: 'g', before: 'b', order: 'agbcdef' }, // the rail shows the current project after the others
])('$moved goes before $before', async ({ moved, before, order: expected }) => {
  const { moveSidebarProject, syncSidebarProjects, order } = await open({
    version: 1,
    order: 'abcdefg'.split(''),
    visible: 5,
  })
  // Without this the store knows no projects, and a move would leave the order empty.
  syncSidebarProjects(projects(...'abcdefg'.split('')))
  moveSidebarProject((moved === 'g' ? 'abcdeg' : 'abcde').split(''), moved, before)
  expect(order()).toBe(expected)
})

test('an order of a newer version is never written over', async () => {
  const newer = { version: 2, order: { a: 1 } }
  const { setSidebarVisibleCount, syncSidebarProjects, order } = await open(newer)
  // The order still changes in memory; only the writing is held back.
  syncSidebarProjects(projects('a', 'b'))
  setSidebarVisibleCount(5)
  expect([order(), JSON.parse(stored.get(KEY)!)]).toEqual(['ba', newer])
})
