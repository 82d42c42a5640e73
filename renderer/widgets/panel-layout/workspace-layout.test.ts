import { beforeEach, expect, test, vi } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { closePanel, movePanel, type PanelLayout } from '../../ui/dock/panel-layout.ts'
import { defaultDockLayout, layoutPresets } from './layout-presets.ts'
import { availablePanels } from './panels.ts'
import {
  keepMissingPanels,
  loadDockLayout,
  reconcileDockLayout,
  saveWorkspaceLayout,
  seedWorkspaceLayout,
} from './workspace-layout.ts'

let stored: Map<string, string>
beforeEach(() => {
  stored = new Map()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
  vi.stubGlobal('brivaltoDesktop', { browser: {} })
})

const project = (type: string, more = {}) => ({ id: 'p1', type, ...more }) as ProjectRecord
const panels = (layout: PanelLayout) =>
  Object.fromEntries(
    Object.entries(layout).map(([area, { panels: ids, active }]) => [area, [ids.join(' '), active]]),
  )

test.each([
  ['web-game', {}, 'game canvas', 'game'],
  ['general', {}, 'canvas', 'canvas'],
  ['general', { webPreviewEnabled: true }, 'game canvas', 'canvas'],
])('a new %s project %j opens with %s', (type, more, center, active) => {
  const created = project(type, more)
  seedWorkspaceLayout(created)
  const { layout, known, awaitsGame } = loadDockLayout('p1', [])
  expect(awaitsGame).toBe(type === 'general')
  expect(panels(layout)).toEqual({
    left: ['chat', 'chat'],
    center: [center, active],
    right: ['', undefined],
    bottom: ['', undefined],
  })
  expect(known).toEqual(availablePanels(created))
  const defaults = defaultDockLayout('default', known)
  expect(panels(reconcileDockLayout({ layout, known }, known, defaults))).toEqual(panels(layout))
})

test('closing and moving keep a sensible panel in front', () => {
  const layout = defaultDockLayout('default', ['a', 'b', 'c'])
  const front = (active: string) => ({ ...layout, center: { ...layout.center, active } })
  expect(closePanel(front('c'), 'c').center.active).toBe('b')
  expect(closePanel(front('b'), 'b').center.active).toBe('c')
  expect(closePanel(front('a'), 'c').center.active).toBe('a')
  expect(movePanel(layout, 'c', 'center', 'c')).toBe(layout)
  expect(movePanel(layout, 'c', 'center', 'a').center).toMatchObject({ panels: ['c', 'a', 'b'], active: 'c' })
  expect(movePanel(layout, 'c', 'right').right).toMatchObject({ panels: ['c'], active: 'c' })
  expect(layoutPresets(['chat', 'canvas', 'assets'])).toEqual(['default'])
})

test('new panels come in, closed ones stay closed, and a plugin that was off finds its place again', () => {
  const offered = ['chat', 'canvas', 'code', 'plugin:a/b:map']
  const closed = closePanel(defaultDockLayout('default', offered), 'code')
  saveWorkspaceLayout('p1', keepMissingPanels(undefined, closed, offered))

  const withoutPlugin = ['chat', 'canvas', 'code', 'assets']
  const own = loadDockLayout('p1', withoutPlugin)
  const shown = reconcileDockLayout(own, withoutPlugin, defaultDockLayout('default', withoutPlugin))
  expect(panels(shown).center).toEqual(['canvas assets', 'canvas'])

  const kept = keepMissingPanels(own, shown, withoutPlugin)
  expect(panels(kept.layout).center).toEqual(['canvas plugin:a/b:map assets', 'canvas'])
  expect(kept.known).toEqual(['chat', 'canvas', 'code', 'plugin:a/b:map', 'assets'])
})

test('a copied game opens with its panel, also after a project that offers none', () => {
  const open = (id: string, type: string) => {
    const offered = availablePanels(project(type))
    const stored = loadDockLayout(id, offered)
    const layout = reconcileDockLayout(stored, offered, defaultDockLayout('default', offered))
    saveWorkspaceLayout(id, keepMissingPanels(stored, layout, offered))
    return panels(layout).center
  }
  open('game', 'web-game')
  expect(open('board', 'asset-canvas')).toEqual(['canvas code assets', 'canvas'])
  expect(open('copy', 'web-game')).toEqual(['game design canvas code assets', 'game'])
})

test('without a layout of its own a project takes the last one, else the default', () => {
  const known = ['chat', 'canvas']
  stored.set('brivalto-workspace-layout:p1', '{"version":2}')
  stored.set('brivalto:chat-layout', 'right')
  expect(loadDockLayout('p1', known).layout).toMatchObject({
    left: { panels: [], size: 380 },
    right: { panels: ['chat'], active: 'chat', size: 380 },
  })
  saveWorkspaceLayout('p2', { layout: defaultDockLayout('default', known), known })
  expect(loadDockLayout('p1', known).layout.center).toEqual({ panels: ['canvas'], size: 0 })
})
