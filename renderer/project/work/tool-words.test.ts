/*
 * Checks the English words that tool calls turn into, at three levels: the label of a single call
 * while running and when finished, the summary line of a group, and the readable form of a raw
 * identifier. The cases build minimal calls with the helpers below and compare complete strings,
 * so a changed wording in the text table shows up here.
 */
import { expect, test } from 'vitest'
import type { ToolCall } from '../timeline/turn-display.ts'
import { toolGroupSummary } from './tool-group-summary.ts'
import { finishedToolPresentation, runningToolPresentation } from './tool-labels.ts'
import { humanizeToolName } from './tool-names.ts'

/**
 * The extra fields are spread last, so they override the defaults: mcp replaces the type, and a
 * failed case replaces the completed status. The cast lets a case leave out fields that ToolCall
 * may require.
 */
const call = (tool: string, args: object = {}, fields: object = {}) =>
  ({ id: tool, type: 'dynamicToolCall', status: 'completed', tool, arguments: args, ...fields }) as ToolCall
const mcp = (server: string, tool = 'run') => call(tool, {}, { type: 'mcpToolCall', server })
const edit = (path: string) => call('edit', { path })

test.each<[ToolCall, running: string, finished: string]>([
  [call('write', { path: 'a.ts' }), 'Writing a.ts', 'Edited a.ts'],
  [call('read'), 'Reading a file', 'Read a file'],
  [call('grep', { pattern: 'fog', path: 'src' }), 'Searching for “fog” in src', 'Searched for “fog” in src'],
  [call('game_use', { operation: 'act', actions: [1] }), 'Playing a step', 'Played a step'],
  [call('game_use', { operation: 'act' }), 'Playing the game', 'Played the game'],
  [call('generate_image', {}, { artifact: {} }), 'Generating an image', 'Generated an image'],
  [call('generate_image'), 'Generating an image', 'Left generating; the result goes to the canvas'],
  [call('AskUserQuestion'), 'Asking questions', 'Asked questions'],
  [call('acme__sprite-kit__pack_atlas'), 'Sprite kit: Pack atlas', 'Sprite kit: Pack atlas'],
  [call('acme__kit'), 'Acme kit', 'Used Acme kit'],
  [mcp('brivalto-godot', 'run_scene'), 'Godot: Run scene', 'Godot: Run scene'],
])('$tool $arguments', (item, running, finished) => {
  expect(runningToolPresentation(item, []).label).toBe(running)
  expect(finishedToolPresentation(item, []).label).toBe(finished)
})

// Edits count distinct paths, so a, a and b make 2 files, while both bash calls count. The failed
// call comes last in the sentence.
test.each<[ToolCall[], string]>([
  [
    [
      call('bash'),
      edit('a'),
      edit('a'),
      edit('b'),
      call('ls'),
      call('bash'),
      call('x', {}, { status: 'failed' }),
    ],
    'Edited 2 files, read a file, ran 2 commands, an action failed',
  ],
  [[edit('a'), edit('a')], 'Edited a file'],
  [[mcp('image-tools'), mcp('image-tools')], 'Used Image tools'],
  [[mcp('mcp')], 'Used an MCP tool'],
])('a group says what it did: %#', (tools, summary) => {
  expect(toolGroupSummary(tools, [])).toBe(summary)
})

test('what the person stopped has not failed', () => {
  // Both calls have the status failed. With true as the third argument, the last one is reported
  // as stopped and the earlier one stays a failure.
  const [broken, stopped] = [call('x', {}, { status: 'failed' }), call('bash', {}, { status: 'failed' })]
  expect(toolGroupSummary([broken, edit('a'), stopped], [], true)).toBe(
    'Edited a file, an action failed, an action was stopped',
  )
})

// An identifier without any word in it, such as '__', falls back to 'Tool'.
test.each([
  ['generateSprite_sheet', 'Generate sprite sheet'],
  ['get_url', 'Get URL'],
  ['__', 'Tool'],
])('%s → %s', (identifier, words) => expect(humanizeToolName(identifier)).toBe(words))
