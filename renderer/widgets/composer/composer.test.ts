import { expect, test } from 'vitest'
import type { ComposerPlugin, ComposerSkill } from '#shared/plugins/composer-capabilities.ts'
import { toAttachmentDrafts } from './attachments/attachment-drafts.ts'
import { ComposerDraftStore } from './drafts/composer-drafts.ts'
import { mentionDecorations } from './editor/mention-decorations.ts'
import { humanizeId } from './mentions/humanize-id.ts'
import { insertMention, presentMentions } from './mentions/mention-suggestions.ts'
import { findMentionTrigger, findSlashCommand } from './mentions/mention-trigger.ts'
import { parseSkillCommand } from './mentions/skill-command.ts'
import { composerMenuItems } from './menu/composer-menu-items.ts'
import { placeMenu } from './menu/menu-place.ts'
import { continueMarkdownList } from './prompts/markdown-lists.ts'
import { isCompactCommand, isPlanCommand, parseCompactCommand } from './prompts/prompt-commands.ts'
import {
  createPromptHistory,
  historyDirection,
  nextPromptHistory,
  previousPromptHistory,
} from './prompts/prompt-history.ts'

test.each([
  { text: 'hello @go|', found: { start: 6, end: 9, trigger: '@', query: 'go' } },
  { text: 'Hello @Go| there', found: { start: 6, end: 9, trigger: '@', query: 'go' } },
  { text: 'mail@go|' },
  { text: '看@go|', found: { start: 1, end: 4, trigger: '@', query: 'go' } },
  { text: '售价$go|' },
  { text: 'Coins cost $5|' },
  { text: 'use $3d|', found: { start: 4, end: 7, trigger: '$', query: '3d' } },
  { text: '@Go Tools|' },
  { text: '  /pl|', found: { start: 2, end: 5, trigger: '/', query: 'pl' } },
  { text: 'fix /pl|' },
  { text: '/compact now|', found: { start: 0, end: 12, trigger: '/', query: 'compact now' } },
  { text: '/compact| now', found: { start: 0, end: 8, trigger: '/', query: 'compact' } },
  { text: '/compact now\n|' },
  { text: '/later 30m go|' },
])('$text is being typed', ({ text, found }) => {
  const cursor = text.indexOf('|')
  const prompt = text.replace('|', '')
  expect(findMentionTrigger(prompt, cursor) ?? findSlashCommand(prompt, cursor)).toEqual(found)
})

const plugin = (id: string, displayName: string, more: Partial<ComposerPlugin> = {}): ComposerPlugin => {
  const [marketplaceId = '', name = ''] = id.split('/')
  return { id, name, marketplaceId, displayName, description: '', ...more }
}

test.each([
  { others: [], name: 'Godot' },
  { others: [plugin('other/godot', '@Godot')], name: 'Godot (acme)' },
  { others: [plugin('acme/godot-4', 'Godot')], name: 'Godot (acme/godot)' },
  {
    others: [plugin('other/godot', 'Godot'), plugin('x/y', 'Godot (acme)')],
    name: 'Godot (acme/godot)',
  },
])('among $others.length others the plugin is called $name', ({ others, name }) => {
  const value = plugin('acme/godot', 'Godot')
  const inserted = insertMention('with @go now', { start: 5, end: 8 }, { type: 'plugin', value }, [
    ...others,
    value,
  ])
  expect(inserted).toEqual({
    value: `with @${name} now`,
    cursor: `with @${name} `.length,
    plugin: { name: 'godot', marketplaceId: 'acme', displayName: name },
  })
})

test('a skill is named after a blank, also in Chinese', () => {
  const value = { name: 'jump', description: '' } as ComposerSkill
  expect(insertMention('看@ju', { start: 1, end: 4 }, { type: 'skill', value }, []).value).toBe('看 $jump ')
})

const godot = { name: 'godot', displayName: 'Godot', marketplaceId: 'acme' }

test('a mention lasts as long as its text', () => {
  expect(presentMentions('Use @Godot.', [godot])).toEqual([godot])
  expect(presentMentions('Use @Godotx', [godot])).toEqual([])
})

test('a skill named inside a plugin’s name is no chip of its own', () => {
  const odd = { ...godot, displayName: 'Odd $x and $y one' }
  const chips = mentionDecorations('@Odd $x and $y one $x', [odd], ['x', 'y'])
  expect(chips.map(({ mention }) => mention.token)).toEqual(['@Odd $x and $y one', '$x'])
})

test('skills have readable names, and begin prompts', () => {
  expect(humanizeId('gdscript_npc-ai')).toBe('GDScript NPC AI')
  expect(parseSkillCommand('$lint  fix\nall')).toEqual({ name: 'lint', prompt: 'fix\nall' })
  expect(parseSkillCommand(' $lint')).toBeUndefined()
})

test.each([
  { query: '', planning: false, ids: ['plan', 'compact', 'later', 'skill:here', 'skill:far'] },
  { query: 'comp', planning: false, ids: ['compact'] },
  { query: 'compact keep the plan', planning: false, ids: ['compact'] },
  { query: '', planning: true, ids: ['plan', 'compact'] },
  { query: 'fa', planning: false, ids: ['skill:far', 'skill:here'] },
])('"/$query" offers $ids', ({ query, planning, ids }) => {
  const skills = [
    { name: 'far', description: '' },
    { name: 'here', description: 'Nothing fancy', fromProject: true },
  ]
  const items = composerMenuItems(
    { trigger: '/', query },
    { plugins: [], skills },
    {
      planning,
      canTogglePlanning: true,
      canCompact: true,
      canSendLater: true,
      canPublish: false,
      pluginCommands: [],
    },
  )
  expect(items.map(({ id }) => id)).toEqual(ids)
})

test.each([
  { box: [500, 600], preferred: 'above', place: { side: 'above', maxHeight: 400 } },
  { box: [200, 300], preferred: 'above', place: { side: 'below', maxHeight: 400 } },
  { box: [420, 560], preferred: 'below', place: { side: 'above', maxHeight: 400 } },
  { box: [60, 750], preferred: 'above', place: { side: 'inside', top: 66, maxHeight: 400 } },
] as const)('beside a box at $box the menu goes $place.side', ({ box, preferred, place }) => {
  const [top, bottom] = box
  expect(placeMenu({ top, bottom }, { top: 0, bottom: 800 }, 300, preferred)).toEqual(place)
})

test.each([
  { key: 'Enter', shift: true, before: '3) eggs|', after: '3) eggs\n4) |' },
  { key: 'Enter', shift: true, before: '- [x] eggs|', after: '- [x] eggs\n- [ ] |' },
  { key: 'Enter', shift: true, before: '- eggs\n- |', after: '- eggs\n|' },
  { key: 'Enter', shift: true, before: '```\n- eggs|' },
  { key: 'Enter', before: '- eggs|' },
  { key: 'Backspace', before: '  - |eggs', after: '  |eggs' },
  { key: 'Backspace', before: '- e|ggs' },
  { key: 'Tab', before: '- eggs|', after: '  - eggs|' },
  { key: 'Tab', shift: true, before: '\t- eggs|', after: '- eggs|' },
  { key: 'Tab', before: 'eggs|' },
])('$key in "$before" makes "$after"', ({ key, shift = false, before, after }) => {
  const at = before.indexOf('|')
  const edited = continueMarkdownList(before.replace('|', ''), at, at, { key, shiftKey: shift })
  expect(edited && `${edited.text.slice(0, edited.cursor)}|${edited.text.slice(edited.cursor)}`).toBe(after)
})

test('earlier prompts come back, and then what was being written', () => {
  const history = createPromptHistory(['one', 'two', 'two ', ' '])
  const two = previousPromptHistory(history, 'new')!
  const one = previousPromptHistory(two.history, 'two')!
  expect([two.prompt, one.prompt, previousPromptHistory(one.history, 'one')]).toEqual([
    'two',
    'one',
    undefined,
  ])
  const back = nextPromptHistory(nextPromptHistory(one.history)!.history)!
  expect([back.prompt, nextPromptHistory(back.history)]).toEqual(['new', undefined])
  expect(historyDirection('ArrowUp', 0, 0, 9)).toBe('previous')
  expect(historyDirection('ArrowUp', 3, 3, 9)).toBeUndefined()
  expect(historyDirection('ArrowDown', 0, 9, 9)).toBeUndefined()
})

test('commands are recognised from their beginning', () => {
  expect(['/', '/PLA', '/plan ', '/plans', ''].map(isPlanCommand)).toEqual([true, true, true, false, false])
  expect(['/comp', '/compact now', '/compacting'].map(isCompactCommand)).toEqual([true, true, false])
  expect(['/compact  ', '/COMPACT keep it', '/compacting'].map(parseCompactCommand)).toEqual([
    { instructions: '' },
    { instructions: 'keep it' },
    undefined,
  ])
})

/** As a browser keeps it. */
function memoryStorage() {
  const entries = new Map<string, string>()
  return {
    entries,
    get length() {
      return entries.size
    },
    key: (at: number) => [...entries.keys()][at] ?? null,
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => void entries.set(key, value),
    removeItem: (key: string) => void entries.delete(key),
  }
}

test('a half-written message survives a reload, and only what is worth keeping', () => {
  const storage = memoryStorage()
  const key = { projectId: 'p 1', conversationId: 'c' }
  const draft = new ComposerDraftStore(storage).get(key, { prompt: 'Use @Godot', mentions: [godot] })
  draft.update({ planning: true })
  draft.insertPrompt('now')
  const reopened = new ComposerDraftStore(storage).get(key, { prompt: 'something else' })
  expect(reopened.getSnapshot()).toMatchObject({
    prompt: 'Use @Godot\nnow',
    mentions: [godot],
    planning: true,
    attachments: [],
  })
  reopened.update({ prompt: '', planning: false })
  expect(storage.entries.size).toBe(0)

  const foreign = {
    version: 1,
    prompt: 'a',
    mentions: [godot, { name: 'x' }],
    planning: false,
    skillRequest: 7,
  }
  storage.setItem('brivalto:composer-draft:v1:q:c', JSON.stringify(foreign))
  const read = new ComposerDraftStore(storage).get({ projectId: 'q', conversationId: 'c' }).getSnapshot()
  expect(read).toMatchObject({ prompt: 'a', mentions: [godot], skillRequest: undefined })
})

test('a sent message is cleared unless the person went on writing', () => {
  const draft = new ComposerDraftStore(undefined).get(
    { projectId: 'p', conversationId: 'c' },
    { prompt: 'a' },
  )
  const sent = draft.getSnapshot()
  draft.update({ prompt: 'ab' })
  expect(draft.clearSubmitted(sent)).toBe(false)
  expect(draft.clearSubmitted(draft.getSnapshot())).toBe(true)
  expect(draft.getSnapshot().prompt).toBe('')
})

test('what was written and sent in a conversation that is gone goes on below another draft, once', () => {
  const storage = memoryStorage()
  const store = new ComposerDraftStore(storage)
  const [gone, next] = ['gone', 'next'].map((conversationId) => ({ projectId: 'p', conversationId }))
  const pasted = () => toAttachmentDrafts([new File(['sky'], 'image.png')])
  const draft = store.get(gone, { prompt: 'Dig' })
  draft.update({ attachments: pasted() })
  draft.send('Dig')
  draft.update({ prompt: 'and rain', attachments: pasted() })
  store.get(next, { prompt: 'Earlier' })
  store.move(gone!, next!)
  const moved = store.peek(next!)!
  expect([moved.prompt, moved.sending]).toEqual(['Earlier\nDig\nand rain', []])
  expect(moved.attachments.map(({ relativePath }) => relativePath)).toEqual(['image.png', 'image (2).png'])
  expect(new ComposerDraftStore(storage).writtenIn('p')).toEqual(['next'])
})

test('a deleted project takes its drafts along', () => {
  const storage = memoryStorage()
  const store = new ComposerDraftStore(storage)
  const draft = store.get({ projectId: 'p 1', conversationId: 'c' }, { prompt: 'a' })
  store.get({ projectId: 'p 12', conversationId: 'c' }, { prompt: 'b' })
  store.deleteProject('p 1')
  draft.update({ prompt: 'late' })
  expect(draft.getSnapshot().prompt).toBe('')
  expect([...storage.entries.keys()]).toEqual(['brivalto:composer-draft:v1:p%2012:c'])
})
