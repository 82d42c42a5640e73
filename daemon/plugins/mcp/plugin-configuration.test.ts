import { randomBytes } from 'node:crypto'
import { readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { PluginConfigurationStore, type ConfigurationOwner } from './plugin-configuration.ts'

const KEY_FILE = 'plugin-credentials.key'
const STORE_FILE = 'plugin-configuration.json'
const OWNER: ConfigurationOwner = {
  id: 'github',
  configuration: {
    token: { type: 'secret', label: 'Token', required: true },
    login: { type: 'text', label: 'Login', required: true, default: 'fox' },
    fast: { type: 'boolean', label: 'Fast' },
    size: { type: 'select', label: 'Size', options: ['small'] },
  },
}

async function loaded(folder: string) {
  const store = new PluginConfigurationStore(folder)
  await store.load()
  return store
}

async function stored({ filePath }: PluginConfigurationStore) {
  return JSON.parse(await readFile(filePath, 'utf8'))
}

test('secrets are stored encrypted, shown never, and removed with their value', async () => {
  const folder = join(await temporaryFolder(), 'data')
  const store = await loaded(folder)
  expect(await readdir(folder)).toEqual([KEY_FILE])
  expect(store.view(OWNER).missing).toEqual(['token'])

  await Promise.all([
    store.update(OWNER, { token: 'sécret' }),
    store.update(OWNER, { login: '', fast: false }),
  ])
  const values = { login: '', fast: false }
  const fields = OWNER.configuration
  expect(store.view(OWNER)).toEqual({ fields, values, configuredSecrets: ['token'], missing: ['login'] })
  expect((await loaded(folder)).resolved(OWNER)).toEqual({ ...values, token: 'sécret' })
  const { plugins, credentials } = await stored(store)
  expect(plugins.github.values).toEqual(values)
  expect(Buffer.from(credentials[plugins.github.secretRefs.token], 'base64')).toHaveLength(28 + 7)
  if (process.platform !== 'win32')
    for (const name of [KEY_FILE, STORE_FILE])
      expect((await stat(join(folder, name))).mode & 0o777).toBe(0o600)

  await store.update(OWNER, { token: '', login: null })
  expect(store.resolved(OWNER)).toEqual({ login: 'fox', fast: false })
  expect((await stored(store)).credentials).toEqual({})
})

test.each([
  ['constructor', 'a', 'Unknown configuration field: constructor'],
  ['fast', 'yes', 'Invalid value for Fast'],
  ['token', true, 'Invalid value for Token'],
  ['size', 'huge', 'Choose a valid option for Size'],
])('%s: %s is refused, and nothing is stored', async (key, value, message) => {
  const store = await loaded(await temporaryFolder())
  await expect(store.update(OWNER, { login: 'owl', [key]: value })).rejects.toMatchObject({
    message,
    statusCode: 400,
  })
  expect(store.resolved(OWNER)).toEqual({ login: 'fox' })
})

test('an override keeps only the fields that it references, and removing an owner spares the others', async () => {
  const folder = await temporaryFolder()
  await writeFile(join(folder, STORE_FILE), '{"version":1,"plugins":{},"credentials":{},"later":[1]}')
  const store = await loaded(folder)
  await store.update(OWNER, { token: 'kept' })
  const plugin = { id: 'connection:a', configuration: {} }
  const override = (keys: string[], values: Record<string, string>) => {
    const definition = { args: keys.map((key) => `\${config.${key}}`) }
    const fields = Object.fromEntries(
      Object.keys(values).map((key) => [key, { type: 'secret' as const, label: key }]),
    )
    return store.setOverride({
      plugin,
      serverId: 'server',
      definition,
      fields,
      values,
      definitions: { server: {} },
    })
  }

  await override(['a', '__proto__'], { a: 'one', ['__proto__']: 'two', unused: 'three' })
  await override(['__proto__'], {})
  const again = await loaded(folder)
  expect(Object.entries(again.resolved(plugin))).toEqual([['__proto__', 'two']])
  expect(again.override(plugin.id, 'server')).toEqual({ args: ['${config.__proto__}'] })
  expect(Object.keys((await stored(store)).credentials)).toHaveLength(3)

  await store.remove(plugin.id)
  expect(store.override(plugin.id, 'server')).toBeUndefined()
  expect(store.resolved(OWNER).token).toBe('kept')
  const { credentials, plugins, extraFields, later } = await stored(store)
  expect([Object.keys(credentials).length, Object.keys(plugins), extraFields, later]).toEqual([
    1,
    ['github'],
    {},
    [1],
  ])
})

test('redaction also hides the parts of a secret, and no ordinary word', async () => {
  const store = await loaded(await temporaryFolder())
  await store.update(OWNER, { token: 'bearer abc' })
  const literal = ['', 'info', '1', '2580', 'abcdef', 'https://me:p%40ss@a.test/?api_key=k1&page=two']
  expect(store.redact(OWNER, 'bearer abc, abc, abcdef, 2580, p%40ss, k1, two, information 1', literal)).toBe(
    `${'[redacted], '.repeat(6)}two, information 1`,
  )
})

test('under another key a secret fails until it is replaced', async () => {
  const folder = await temporaryFolder()
  await (await loaded(folder)).update(OWNER, { token: 'old' })
  await writeFile(join(folder, KEY_FILE), randomBytes(32))
  const store = await loaded(folder)
  expect(() => store.resolved(OWNER)).toThrow('unable to authenticate')
  await store.update(OWNER, { token: 'new' })
  expect(store.resolved(OWNER).token).toBe('new')
})

test.each([
  [KEY_FILE, 'k'.repeat(31), 'Invalid plugin credential key'],
  [KEY_FILE, 'k'.repeat(33), 'Invalid plugin credential key'],
  [STORE_FILE, '{"version":2,"plugins":{},"credentials":{}}', 'Invalid plugin configuration store'],
  [
    STORE_FILE,
    '{"version":1,"plugins":{"github":null},"credentials":{}}',
    'Invalid plugin configuration store',
  ],
  [STORE_FILE, '{"vers', 'JSON'],
])('a damaged %s is left as it is, and what needs it is refused: %s', async (name, text, problem) => {
  const folder = await temporaryFolder()
  await writeFile(join(folder, name), text)
  const store = new PluginConfigurationStore(folder)
  await expect(store.load()).rejects.toThrow(problem)
  await expect(store.update(OWNER, { token: 'a' })).rejects.toMatchObject({
    statusCode: 409,
    message: expect.stringContaining(name),
  })
  expect(await readFile(join(folder, name), 'utf8')).toBe(text)
})
