import { expect, test } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { relativeEditTime } from './project-times.ts'
import { projectTypeRequest, projectTypeScope, projectTypeTitle } from './project-types.ts'
import { withGeneratedNames } from './use-project-activity.ts'

const now = new Date('2026-03-10T12:00:00')
const ago = (minutes: number) => new Date(now.getTime() - minutes * 60_000).toISOString()

test.each([
  [ago(0.98), 'Just now'],
  [ago(-30), 'Just now'],
  ['never', 'Just now'],
  [ago(1), '1 minute ago'],
  [ago(61), '1 hour ago'],
  [ago(7 * 24 * 60 - 60), '6 days ago'],
  ['2026-03-02T12:00:00', 'Mar 2'],
  ['2025-12-31T12:00:00', 'Dec 31, 2025'],
])('%s reads as %s', (timestamp, text) => {
  expect(relativeEditTime(timestamp, now)).toBe(text)
})

test('a type is built in, or a plugin’s under its own id', () => {
  const godot = 'brivalto/godot:godot-game'
  const option = { id: 'maker/board:tabletop', title: 'Tabletop', creates: 'hook' } as const
  const plugin = { id: 'maker/board', version: '1.0.0', revision: 'r' }
  expect(projectTypeScope('web-game')).toEqual({ type: 'web-game' })
  expect(projectTypeScope('godot-game')).toEqual({ type: 'godot-game', pluginType: { id: godot } })
  expect(projectTypeScope(godot)).toEqual(projectTypeScope('godot-game'))
  expect(projectTypeScope(option.id)).toEqual({ type: 'general', pluginType: { id: option.id } })
  expect([projectTypeRequest('general'), projectTypeRequest(godot)]).toEqual([
    { type: 'general' },
    { projectType: godot },
  ])
  expect(projectTypeTitle(option.id, [{ ...option, plugin }])).toBe('Tabletop')
  expect(projectTypeTitle(option.id, [])).toBe(option.id)
})

test('a generated name replaces only a default one', () => {
  const projects = [
    { id: 'a', name: 'Untitled project', nameSource: 'default' },
    { id: 'b', name: 'Mine', nameSource: 'manual' },
  ] as ProjectRecord[]
  const named = { name: 'Moon Garden', nameSource: 'ai' as const }
  expect(withGeneratedNames(projects, [{ id: 'b', ...named }])).toBe(projects)
  expect(withGeneratedNames(projects, [{ id: 'a', ...named }])).toEqual([{ id: 'a', ...named }, projects[1]])
})
