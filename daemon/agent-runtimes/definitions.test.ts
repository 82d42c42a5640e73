/*
 * Checks how version numbers are read and ordered, which versions of an agent are refused, and how
 * plugin agents are replaced. The plugin agents live in module state, so the last test's calls
 * build on one another and end with an empty list.
 */
import { expect, test } from 'vitest'
import { checkRuntimeVersionRequirement } from './compatibility.ts'
import {
  agentRuntimeDefinition,
  compareVersions,
  parseVersion,
  setPluginAgentDefinitions,
} from './definitions.ts'

test.each([
  ['codex-cli 0.172.0', '0.172.0'],
  ['1.2.3-beta.1+build.5 (tool)', '1.2.3-beta.1+build.5'],
  ['1.2.3.4', '1.2.3'],
  ['v2', undefined],
])('the version in "%s" is %s', (output, version) => {
  expect(parseVersion(output)).toBe(version)
})

test('versions are ordered by precedence', () => {
  const rising = [
    '1.0.0-2',
    '1.0.0-10',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0',
    '9.0.0',
    '10.0.0',
  ]
  // Sorting the reversed list makes the comparison do the work; 2 before 10 shows that numeric
  // identifiers aren't compared as text.
  expect(rising.toReversed().toSorted(compareVersions)).toEqual(rising)
  // Build metadata doesn't count, even with a hyphen in it, and a missing part counts as 0.
  expect([compareVersions('1.0.0+a-b', '1.0.0+b'), compareVersions('1.2', '1.2.0')]).toEqual([0, 0])
})

test.each([
  ['2.0.9', /^Local CLI compatibility: OpenCode 2.0.9 is unsupported/],
  ['3.0.0-beta', /^Local CLI compatibility: /],
  [undefined, /^Local CLI check failed: OpenCode did not report/],
])('only OpenCode is refused for the version %s', (version, message) => {
  expect(() => checkRuntimeVersionRequirement('opencode-cli', version)).toThrow(message)
  checkRuntimeVersionRequirement('codex-cli', version)
})

test("replacing the plugins' agents tells which ones changed", () => {
  const coder = { id: 'agent.acme.tools.coder', name: 'Coder', binaries: ['coder'], versionArgs: [] }
  expect(setPluginAgentDefinitions([coder])).toEqual([coder.id])
  // A copy with equal content is no change.
  expect(setPluginAgentDefinitions([{ ...coder }])).toEqual([])
  expect(setPluginAgentDefinitions([])).toEqual([coder.id])
  expect(() => agentRuntimeDefinition(coder.id)).toThrow('is not installed or is turned off')
})
