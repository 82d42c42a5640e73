/*
 * Table tests for the update check and the one-line summary of an agent. The summaries are
 * compared with the English wording, so a changed text has to be changed here too.
 */
import { expect, test } from 'vitest'
import type { AgentDiagnostic } from '#shared/agent/agent-runtimes-api.ts'
import { agentStatusSummary, isAgentUpdateAvailable } from './agent-status.ts'

// 2.10.0 against 2.9.0 rules out a comparison as plain text, and versions that are partial or
// missing must not announce an update.
test.each([
  ['2.0.9', '2.1.0', true],
  [' v2.0.9 (Claude Code)', '2.1.0', true],
  ['v2.1.0', '2.1.0', false],
  ['2.1.0-beta', '2.1.0', false],
  ['2.10.0', '2.9.0', false],
  ['2.0', '2.1.0', false],
  [undefined, '2.1.0', false],
])('%s against the tested %s: update %s', (version, testedVersion, expected) => {
  expect(isAgentUpdateAvailable({ version, testedVersion })).toBe(expected)
})

test.each<[boolean, AgentDiagnostic['code'][], string]>([
  [false, ['not-installed'], 'Not found on this computer'],
  [false, ['invalid-executable'], 'The chosen program can’t be used'],
  [true, ['probe-failed', 'runtime-incompatible'], 'v1.2.3 · needs an update'],
  [true, ['signed-out', 'probe-failed'], 'v1.2.3 · the check failed'],
  [true, ['signed-out'], 'v1.2.3 · signed out'],
])('installed %s with %j reads "%s"', (installed, codes, summary) => {
  const diagnostics = codes.map((code) => ({ code, message: '' }))
  // Signed out in each row, so the rows with other wording also prove that those states come
  // before it.
  const auth = { status: 'signed-out', billing: 'unknown' } as const
  expect(agentStatusSummary({ installed, version: '1.2.3', diagnostics, auth })).toBe(summary)
})
