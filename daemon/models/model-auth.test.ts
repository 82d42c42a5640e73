/*
 * Runs sign-ins through ModelAuthManager against a real ModelRuntime whose files lie in a
 * temporary folder. A made-up provider, "club", hands its OAuth login to a function that each test
 * sets, so a test decides what the provider asks for and how it ends. Tests start an operation,
 * wait for its events and answer or cancel its prompts. The runtime and its stored credentials are
 * shared by all tests, while each gets a new manager.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { ModelAuthEvent } from '#shared/models/sign-in.ts'
import { ModelAuthManager } from './model-auth.ts'

/**
 * Taken from the runtime's own parameter type, so the fake login has to follow its signature.
 */
type Login = NonNullable<Parameters<ModelRuntime['registerProvider']>[1]['oauth']>['login']

let folder: string
let runtime: ModelRuntime
let login: Login
let auth: ModelAuthManager
const changed = vi.fn(async () => {})

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'model-auth-'))
  runtime = await ModelRuntime.create({
    authPath: join(folder, 'auth.json'),
    modelsPath: join(folder, 'models.json'),
  })
  runtime.registerProvider('club', {
    name: 'Club',
    baseUrl: 'http://localhost:1',
    api: 'openai-completions',
    oauth: {
      name: 'Club account',
      // The arrow function looks up login at each sign-in. Passing the variable itself would hand
      // over undefined, as no test has set it yet.
      login: (callbacks) => login(callbacks),
      refreshToken: async (credentials) => credentials,
      getApiKey: ({ access }) => access,
    },
    models: [],
  })
})
afterAll(() => rm(folder, { recursive: true }))
beforeEach(() => {
  // The spy is shared, so its calls must be cleared for the counts in a test to hold.
  changed.mockClear()
  auth = new ModelAuthManager(async () => runtime, {
    getDeviceId: async () => 'this-computer',
    onCredentialsChanged: changed,
  })
})

/** The first event of a type, as soon as it is there. */
function event<Type extends ModelAuthEvent['type']>(operation: string, type: Type) {
  type Found = Extract<ModelAuthEvent, { type: Type }>
  const isWanted = (each: ModelAuthEvent): each is Found => each.type === type
  return new Promise<Found>((resolve) => {
    // A prompt may already be there when a test asks for it, so past events are searched before
    // subscribing. Nothing is awaited in between, so no event can slip through the gap.
    const known = auth.eventsSince(operation, 0).find(isWanted)
    if (known) return resolve(known)
    auth.subscribe(operation, (each) => isWanted(each) && resolve(each))
  })
}

/**
 * The token stays valid for an hour (3,600,000 ms), longer than the tests need.
 */
const TOKEN = { access: 'token', refresh: 'again', expires: Date.now() + 3_600_000 }

test('an account sign-in runs through to its end and can be read again', async () => {
  login = async (person) => {
    person.onAuth({ url: 'https://club.test/authorize' })
    return { ...TOKEN, access: await person.onPrompt({ message: 'Code', placeholder: '1234' }) }
  }
  const operation = await auth.start('club', 'oauth')
  const { promptId, prompt } = await event(operation, 'prompt')
  expect(prompt).toEqual({ type: 'text', message: 'Code', placeholder: '1234' })
  // A wrong prompt ID is refused without closing the real prompt, which the next line still
  // answers.
  expect(() => auth.respond(operation, 'stale', 'x')).toThrow('Authentication prompt is no longer active')
  // The spaces must survive: an answer to an OAuth prompt is passed on as typed, unlike an API
  // key, which is trimmed.
  auth.respond(operation, promptId, ' as typed ')
  await event(operation, 'completed')

  const types = auth.eventsSince(operation, 0).map(({ id, type }) => [id, type])
  expect(types).toEqual([
    [1, 'notification'],
    [2, 'prompt'],
    [3, 'completed'],
  ])
  // Only events after the given ID are returned: of 1, 2 and 3, asking from 2 leaves the third.
  expect(auth.eventsSince(operation, 2)).toHaveLength(1)
  expect((await runtime.getAuth('club'))?.auth.apiKey).toBe(' as typed ')
  expect(changed).toHaveBeenCalledExactlyOnceWith(runtime, 'club')
  expect(await auth.providers()).toContainEqual({
    id: 'club',
    name: 'Club',
    configured: true,
    credentialType: 'oauth',
    methods: [{ type: 'oauth', label: 'Club account' }],
  })

  await auth.logout('club')
  expect(await runtime.getAuth('club')).toBeUndefined()
  expect(changed).toHaveBeenCalledTimes(2)
})

test('a sign-in is cancelled while it waits for the person', async () => {
  login = async (person) => ({ ...TOKEN, access: await person.onPrompt({ message: 'Code' }) })
  const operation = await auth.start('club', 'oauth')
  await event(operation, 'prompt')
  auth.cancel(operation)
  // The prompt was event 1, so the cancellation is event 2 and nothing came between them.
  expect(await event(operation, 'cancelled')).toMatchObject({ id: 2 })
  // Cancelling a finished operation again must not throw.
  auth.cancel(operation)
  expect(await runtime.getAuth('club')).toBeUndefined()
})

// The patterns are tied to the end of the text. The first two demand that the raw reason is not
// appended, the third that it follows on a line of its own.
test.each([
  { reason: 'Device code expired', code: 'sign_in_expired', error: /too long\. Try again\.$/ },
  { reason: 'OAuth state mismatch', code: 'sign_in_refused', error: /paste all of it\.$/ },
  { reason: 'Login was denied.', code: 'sign_in_refused', error: /paste all of it\.\nLogin was denied\.$/ },
])('a sign-in that ends with "$reason" says so in plain words', async ({ reason, code, error }) => {
  login = async () => {
    throw new Error(reason)
  }
  const operation = await auth.start('club', 'oauth')
  expect(await event(operation, 'error')).toMatchObject({ code, error: expect.stringMatching(error) })
})

test.each(['!touch-hacked', '$HOME', 'a$$b!c'])(
  'the key %s is stored as it was typed, never run',
  async (key) => {
    const operation = await auth.start('anthropic', 'api_key')
    const { promptId } = await event(operation, 'prompt')
    // The same prompt is used for all three refusals and then for the valid key, so a refused
    // answer must leave it open.
    for (const refused of ['  ', 'schlüssel', 'a b'])
      expect(() => auth.respond(operation, promptId, refused)).toThrow('only printable ASCII characters')
    auth.respond(operation, promptId, ` ${key} `)
    await event(operation, 'completed')
    expect((await runtime.getAuth('anthropic'))?.auth.apiKey).toBe(key)
    // In the file, no JSON string may begin with an exclamation mark, so "!touch-hacked" has to be
    // written in another form, yet is read back unchanged.
    expect(await readFile(join(folder, 'auth.json'), 'utf8')).not.toContain('"!')
  },
)

test('what is not there is refused with a sentence', async () => {
  await expect(auth.start('nobody', 'oauth')).rejects.toMatchObject({ statusCode: 404 })
  await expect(auth.start('groq', 'oauth')).rejects.toMatchObject({
    statusCode: 400,
    message: 'OAuth is not available for this provider',
  })
  expect(() => auth.eventsSince('gone', 0)).toThrow('Authentication operation not found')
})

test('a sign-in that a closed window has left open ends with the next sign-in or sign-out', async () => {
  login = async (person) => ({ ...TOKEN, access: await person.onPrompt({ message: 'Code' }) })
  const first = await auth.start('club', 'oauth')
  await event(first, 'prompt')
  // No one cancels the first sign-in; starting another for the same provider has to do it.
  const second = await auth.start('club', 'oauth')
  await event(first, 'cancelled')
  await event(second, 'prompt')
  await auth.logout('club')
  await event(second, 'cancelled')
})

test('only so many sign-ins wait at once; finished ones make room', async () => {
  // Keeps providers that offer a sign-in by API key, as the others would be refused for another
  // reason than the limit.
  const providers = runtime.getProviders().filter(({ auth }) => auth.apiKey && 'login' in auth.apiKey)
  // Of 33 providers one is held back, so 32 sign-ins wait when it is tried and gets status 429.
  const [last, ...others] = providers.slice(0, 33).map(({ id }) => id)
  const operations = await Promise.all(others.map((id) => auth.start(id, 'api_key')))
  await expect(auth.start(last!, 'api_key')).rejects.toMatchObject({ statusCode: 429 })
  auth.cancel(operations[0]!)
  await event(operations[0]!, 'cancelled')
  await auth.start(last!, 'api_key')
  // The cancelled sign-in could still be read until the next start cleared it away to make room.
  expect(() => auth.eventsSince(operations[0]!, 0)).toThrow('Authentication operation not found')
  // Ends the sign-ins that are still waiting for a key.
  auth.close()
})
