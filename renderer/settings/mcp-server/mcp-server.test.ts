/*
 * Checks the setup lines, the relative times and the agent names against exact texts. The times
 * are compared in English, so these tests count on English being the current language.
 */
import { expect, test } from 'vitest'
import { addCommandLine } from './command-lines.ts'
import { mcpClientLabel, relativeTimeText } from './recent-clients.tsx'

test('each agent gets its own line', () => {
  const launcher = { command: '/a b/mcp', args: [], env: {} }
  expect(addCommandLine('claude-code', launcher)).toBe(
    'claude mcp add --scope user brivalto-studio -- "/a b/mcp"',
  )
  // The drive letter is what selects Windows quoting, where `$` gets a backtick before it.
  const windows = { command: 'C:\\Program Files\\B$\\b.exe', args: ['main.js'], env: { AS_NODE: '1' } }
  expect(addCommandLine('codex', windows)).toBe(
    'codex mcp add brivalto-studio --env AS_NODE=1 -- "C:\\Program Files\\B`$\\b.exe" main.js',
  )
})

// 90 seconds is -1.5 minutes and 36 hours is -1.5 days; `Math.round` takes both to -1.
test.each([
  [-30, 'now'],
  [-90, '1 minute ago'],
  [-36 * 3600, 'yesterday'],
])('%i seconds from now reads as %s', (seconds, text) => {
  // A fixed time passed to the function, so the result doesn't depend on the clock.
  const now = Date.UTC(2026, 0, 1)
  expect(relativeTimeText(new Date(now + seconds * 1000).toISOString(), now)).toBe(text)
})

test('known agents get their names', () => {
  expect(['claude-code', 'Codex CLI', 'Cursor'].map(mcpClientLabel)).toEqual([
    'Claude Code',
    'Codex',
    'Cursor',
  ])
})
