import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { pluginPackageFiles } from '#shared/plugins/template/index.ts'
import { startGitHubServer, type GitHubServer } from '../../../../tests/plugins/github-server.ts'
import { writePlugin, type TestPlugin } from '../../../../tests/plugins/plugin-folders.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { PluginConfigurationStore } from '../../mcp/plugin-configuration.ts'
import { indexPluginPackage } from '../../packages/index.ts'
import { GitHubAccount } from './github-account.ts'

const PLUGIN = { publisher: 'personal', name: 'kit', displayName: 'Kit', description: 'A kit.' }

async function entryOf(version = '1.0.0', plugin: TestPlugin = {}): Promise<PluginIndexEntry> {
  const template = pluginPackageFiles({ ...PLUGIN, parts: ['panel'] })
  const manifest = JSON.parse(template['.brivalto-plugin/plugin.json']!)
  const folder = await writePlugin(join(await temporaryFolder(), 'kit'), {
    manifest: { ...manifest, version, ...plugin.manifest },
    files: { ...template, '.brivalto-plugin/plugin.json': { ...manifest, version }, ...plugin.files },
  })
  const result = await indexPluginPackage(folder)
  if (!result.ok) throw new Error(JSON.stringify(result.issues))
  return result.entry
}

async function openAccount(github: GitHubServer) {
  const folder = await temporaryFolder()
  const configuration = new PluginConfigurationStore(folder)
  await configuration.load()
  const waits: number[] = []
  const account = new GitHubAccount(configuration, {
    clientId: 'client',
    webAddress: github.url,
    apiAddress: github.url,
    wait: async (milliseconds) => void waits.push(milliseconds),
  })
  return { account, waits, folder }
}

async function signedIn(github: GitHubServer) {
  const opened = await openAccount(github)
  await opened.account.signIn()
  await expect.poll(() => opened.account.view().login).toBe(github.login)
  github.requests.length = 0
  return opened
}

test('signing in', async () => {
  const github = await startGitHubServer()
  github.signIns = [
    { error: 'authorization_pending' },
    { error: 'slow_down' },
    { error: 'slow_down', interval: 15 },
  ]
  const { account, waits, folder } = await openAccount(github)
  expect(await account.signIn()).toEqual({
    signIn: {
      userCode: 'ABCD-1234',
      verificationUri: 'https://github.test/device',
      expiresAt: expect.stringMatching(/^\d{4}-.*Z$/),
    },
  })
  await expect.poll(() => account.view()).toEqual({ login: 'Ada' })
  expect(waits).toEqual([5000, 5000, 10_000, 15_000])
  for (const name of await readdir(folder))
    expect(await readFile(join(folder, name), 'latin1')).not.toContain(github.token)

  await account.signOut()
  expect(account.view()).toEqual({})
  await expect(account.publish(await entryOf())).rejects.toThrow('Sign in to GitHub first.')
})

test.each([
  [{ error: 'access_denied' }, 'The sign-in was cancelled on GitHub.'],
  [{ error: 'expired_token' }, 'The code expired before it was entered on GitHub. Sign in again.'],
  [{ error: 'odd', error_description: 'Odd.' }, "GitHub didn't sign you in: Odd."],
])('a sign-in that ends with %j', async (answer, error) => {
  const github = await startGitHubServer()
  github.signIns = [answer]
  const { account } = await openAccount(github)
  await account.signIn()
  await expect.poll(() => account.view()).toEqual({ error })
})

test('a build without a client id says why nobody can sign in', async () => {
  const account = new GitHubAccount(new PluginConfigurationStore(await temporaryFolder()))
  await expect(account.signIn()).rejects.toMatchObject({
    statusCode: 409,
    message: expect.stringContaining('BRIVALTO_GITHUB_CLIENT_ID'),
  })
})

test('the first release, then the next without a file that the package no longer holds', async () => {
  const github = await startGitHubServer()
  const { account } = await signedIn(github)
  const first = await entryOf('1.0.0', { files: { 'panel/old.js': 'export {}', '.env': 'KEY=1' } })
  expect(await account.publish(first)).toEqual({
    id: 'ada/kit',
    version: '1.0.0',
    repository: 'https://github.test/Ada/kit',
    release: 'https://github.test/Ada/kit/releases/v1.0.0',
  })

  const repository = github.repositories.get('kit')!
  const filesAt = (tag: string) => repository.git.git('ls-tree', '-r', '--name-only', tag).split('\n')
  expect(repository.topics).toEqual(['brivalto-plugin'])
  expect(repository.releases[0]!.assets).toMatchObject([{ name: 'kit-v1.0.0.zip', state: 'uploaded' }])
  expect(filesAt('v1.0.0')).toEqual([
    '.brivalto-plugin/plugin.json',
    'README.md',
    'assets/icon.svg',
    'locales/en.json',
    'locales/zh-CN.json',
    'package.json',
    'panel/index.html',
    'panel/main.js',
    'panel/old.js',
  ])
  await expect(account.publish(first)).rejects.toThrow(
    "Version 1.0.0 of ada/kit is already released on GitHub. Raise the plugin's version, then publish again.",
  )

  await account.publish(await entryOf('1.1.0'))
  expect(filesAt('v1.1.0')).toEqual(filesAt('v1.0.0').filter((path) => path !== 'panel/old.js'))
})

test.each([{ fork: true }, { private: true }, { full_name: 'Ada/renamed' }, { id: 'ada/other' }, { id: '' }])(
  'a repository that is not this plugin is left alone: %j',
  async ({ id = 'ada/kit', ...fields }) => {
    const github = await startGitHubServer()
    const { account } = await signedIn(github)
    const repository = github.addRepository('kit', fields)
    const { git } = repository
    const file = {
      path: '.brivalto-plugin/plugin.json',
      mode: '100644',
      sha: git.addBlob(JSON.stringify({ id })),
    }
    git.setRef('heads/main', git.addCommit(git.addTree(id ? [file] : []), 'First'))
    const before = git.git('for-each-ref')
    await expect(account.publish(await entryOf())).rejects.toThrow("named kit that isn't this plugin")
    expect([git.git('for-each-ref'), repository.releases]).toEqual([before, []])
  },
)

test('a failure to look something up is no answer about it', async () => {
  const github = await startGitHubServer()
  const { account } = await signedIn(github)
  await account.publish(await entryOf())
  const { git } = github.repositories.get('kit')!
  const before = git.git('for-each-ref')
  const next = await entryOf('1.1.0')
  const lookups = ['contents/.brivalto-plugin/plugin.json', 'releases/tags/v1.1.0', 'git/ref/tags/v1.1.0']
  for (const [index, path] of lookups.entries()) {
    github.requests.length = 0
    github.faults = { [3 + index]: 500 }
    await expect(account.publish(next)).rejects.toThrow(
      `GitHub refused GET ${github.url}/repos/Ada/kit/${path}: Scripted`,
    )
  }
  expect(git.git('for-each-ref')).toBe(before)
})

test('a revoked sign-in signs the person out', async () => {
  const github = await startGitHubServer()
  const { account } = await signedIn(github)
  github.token = 'gho_another'
  await expect(account.publish(await entryOf())).rejects.toMatchObject({
    statusCode: 409,
    message: 'Your GitHub sign-in has expired or was revoked. Sign in to GitHub again.',
  })
  expect(account.view()).toEqual({})
})

test('a publish that loses an answer can be repeated, whichever it was', async () => {
  const github = await startGitHubServer()
  const { account } = await signedIn(github)
  const entry = await entryOf()
  const released = () => github.repositories.get('kit')!.git.git('ls-tree', '-r', 'v1.0.0')
  await account.publish(entry)
  const files = released()
  const last = github.requests.length - 1
  // One of the uploads stands for all of them.
  const steps = [...new Map(github.requests.map((request, step) => [request, step])).values()]

  for (const [step, fault] of [...steps.map((step) => [step, 'lost'] as const), [last, 'half'] as const]) {
    github.repositories.clear()
    github.requests.length = 0
    github.faults = { [step]: fault }
    await expect(account.publish(entry)).rejects.toThrow("Couldn't reach GitHub")
    const again = account.publish(entry)
    const isDone = fault === 'lost' && step === last
    if (isDone) await expect(again).rejects.toThrow('is already released on GitHub')
    else await again

    const { git, releases, topics } = github.repositories.get('kit')!
    expect([topics, releases]).toMatchObject([['brivalto-plugin'], [{ tag_name: 'v1.0.0' }]])
    expect(releases[0]!.assets).toMatchObject([{ state: 'uploaded' }])
    git.git('fsck', '--strict')
    expect(released()).toBe(files)
  }
})
