import { expect, test } from 'vitest'
import type { McpServer } from '../../plugins/mcp/adapter-config.ts'
import { isMcpServerDefinition, protectDefinitions, substitute } from './mcp-definitions.ts'

const RANDOM = 'Abcdefgh1234567890ijklmn'

test.each([
  [{}, false],
  [{ command: 'npx', url: 'https://a.test' }, false],
  [{ command: ' ' }, false],
  [{ command: 'npx', args: ['-y', 1] }, false],
  [{ command: 'npx', env: { A: 1 } }, false],
  [{ url: 'ftp://a.test' }, false],
  [{ url: 'javascript:alert(1)' }, false],
  [[], false],
  [{ command: 'npx', args: [], env: {}, other: [1] }, true],
  [{ url: '${config.address}' }, true],
  [{ url: 'http://127.0.0.1/mcp', headers: { A: 'b' } }, true],
])('%j is a definition: %s', (definition, isValid) => {
  expect(isMcpServerDefinition(definition)).toBe(isValid)
})

test.each<[name: string, definition: McpServer, template: object, values: object]>([
  [
    'environment variables that are not known to be harmless',
    { command: 'a', env: { PATH: '/bin', NODE_ENV: 'x', GITHUB_TOKEN: 't', constructor: 'c' } },
    {
      command: 'a',
      env: {
        PATH: '/bin',
        NODE_ENV: 'x',
        GITHUB_TOKEN: '${config.server-env-github-token}',
        constructor: '${config.server-env-constructor}',
      },
    },
    { 'server-env-github-token': 't', 'server-env-constructor': 'c' },
  ],
  [
    'headers, with the scheme before the token',
    {
      url: 'https://a.test',
      headers: { Accept: 'x', Authorization: 'Bearer t', Other: 'Bearer ${config.t}' },
    },
    {
      url: 'https://a.test',
      headers: {
        Accept: 'x',
        Authorization: '${config.server-headers-authorization}',
        Other: 'Bearer ${config.t}',
      },
    },
    { 'server-headers-authorization': 'Bearer t' },
  ],
  [
    'arguments by their flag',
    { command: 'a', args: ['--api-key=k=1', '--token', 't', '--token-file', '/t', '--key-file=/k', 'plain'] },
    {
      command: 'a',
      args: [
        '--api-key=${config.server-args-0}',
        '--token',
        '${config.server-args-2}',
        '--token-file',
        '/t',
        '--key-file=/k',
        'plain',
      ],
    },
    { 'server-args-0': 'k=1', 'server-args-2': 't' },
  ],
  [
    'arguments by their look',
    { command: 'a', args: [RANDOM, RANDOM.toLowerCase(), `ghp_${'a'.repeat(20)}`, 'eyJhbGciOiJIUzI1.e30.x'] },
    {
      command: 'a',
      args: [
        '${config.server-args-0}',
        RANDOM.toLowerCase(),
        '${config.server-args-2}',
        '${config.server-args-3}',
      ],
    },
    {
      'server-args-0': RANDOM,
      'server-args-2': `ghp_${'a'.repeat(20)}`,
      'server-args-3': 'eyJhbGciOiJIUzI1.e30.x',
    },
  ],
  [
    'whole addresses, and tokens at any depth',
    { url: 'https://me:pw@a.test/mcp', oauth: { clientSecret: 's', clientId: 'i' } },
    {
      url: '${config.server-url}',
      oauth: { clientSecret: '${config.server-oauth-clientsecret}', clientId: 'i' },
    },
    { 'server-url': 'https://me:pw@a.test/mcp', 'server-oauth-clientsecret': 's' },
  ],
  [
    'a new argument where a saved one has been, without taking its place',
    { command: 'a', args: ['--key', 'new', '--token', '${config.server-args-1}'] },
    { command: 'a', args: ['--key', '${config.server-args-1-value}', '--token', '${config.server-args-1}'] },
    { 'server-args-1-value': 'new' },
  ],
])('protects %s', (_name, definition, template, values) => {
  const found = {}
  const fields = {}
  expect(protectDefinitions({ server: definition }, fields, found)).toEqual({ server: template })
  expect(found).toEqual(values)
  expect(Object.keys(fields)).toEqual(Object.keys(values))
  expect(protectDefinitions({ server: definition }, fields, found)).toEqual({ server: template })
})

test('references are filled in with their type, and one without a value fails', () => {
  const values = { on: false, name: '' }
  expect(substitute({ a: ['${config.on}', 'is ${config.on}${config.name}', 1, null] }, values)).toEqual({
    a: [false, 'is false', 1, null],
  })
  expect(() => substitute('${config.constructor}', values)).toThrow('Missing configuration: constructor')
})
