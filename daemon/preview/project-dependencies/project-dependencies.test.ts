/*
 * Tests when the package manager of a project runs again, what survives an install that fails, and
 * which arguments and install folder a preview gets. The install tests build a temporary project
 * with `projectFolder`, then take turns between editing its files and calling `ensure`, whose
 * result is the number of runs of a fake package manager. The calls of one test share a
 * `DependencyInstalls` and a folder, so their order matters: a result depends on what the earlier
 * calls left behind.
 */
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { previewDependencyDirectory, previewScriptArguments } from '../preview-launch.ts'
import { DependencyInstalls, InstallRefusedError, type DependencyInstall } from './index.ts'

async function write(folder: string, files: Record<string, unknown>) {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true })
    // Strings are written as they are, so a test can also set up YAML, an empty lockfile or a
    // package.json that isn't valid JSON.
    await writeFile(join(folder, path), typeof content === 'string' ? content : JSON.stringify(content))
  }
}

async function projectFolder(files: Record<string, unknown>) {
  const folder = await temporaryFolder()
  await write(folder, files)
  const installs = new DependencyInstalls()
  let runs = 0
  /** Tells how often the package manager ran for one more start. */
  const ensure = async (options: Partial<DependencyInstall> = {}) => {
    // Counts this start alone, not the total of the test. A `run` given in `options` replaces the
    // counting one below.
    runs = 0
    await installs.ensureProjectDependencies({
      folder,
      manager: 'npm',
      run: async () => {
        runs++
        // Leaves both a package and a lockfile behind. The lockfile goes back to `{}` here even
        // when the test has edited it before.
        await write(folder, { 'node_modules/three/package.json': '{}', 'package-lock.json': '{}' })
      },
      ...options,
    })
    return runs
  }
  return { folder, ensure }
}

const manifest = { dependencies: { three: '1' } }

test('packages are installed when something about them changed, and only then', async () => {
  const { folder, ensure } = await projectFolder({ 'package.json': manifest })
  expect(await ensure()).toBe(1)
  expect(await ensure()).toBe(0)
  // A new project name leaves the dependencies as they were, so it must not cost an install.
  await write(folder, { 'package.json': { ...manifest, name: 'game' } })
  expect(await ensure()).toBe(0)
  await write(folder, { 'package.json': { dependencies: { three: '2' } } })
  expect(await ensure()).toBe(1)
  // The manifest stays the same here; the edited lockfile alone is reason enough to install.
  await write(folder, { 'package-lock.json': '{"a":1}' })
  expect(await ensure()).toBe(1)
  // Manifest and lockfile are unchanged, so this run shows that the packages on disk are looked at
  // too.
  await rm(join(folder, 'node_modules/three'), { recursive: true })
  expect(await ensure()).toBe(1)
  expect(await ensure({ force: true })).toBe(1)
  // The change from npm to pnpm calls for an install. Both calls read the same counter, so a
  // second run would show up as a 2.
  const both = Promise.all([ensure({ manager: 'pnpm' }), ensure({ manager: 'pnpm' })])
  expect(await both).toEqual([1, 1]) // one install served both
})

// Without dependencies there is nothing to install, unless an install script or a workspace gives
// the package manager work to do.
test.each([
  { files: { 'package.json': { scripts: { dev: 'node .' }, dependencies: {} } }, runs: 0 },
  { files: { 'package.json': { scripts: { postinstall: 'npm install --prefix client' } } }, runs: 1 },
  { files: { 'package.json': { workspaces: ['client'] }, 'client/package.json': {} }, runs: 1 },
])('with $files the package manager runs $runs times', async ({ files, runs }) => {
  const { folder, ensure } = await projectFolder(files)
  expect(await ensure()).toBe(runs)
  // A skipped install leaves no trace: neither `node_modules` nor a file of its own may appear in
  // the folder.
  if (runs === 0) expect(await readdir(folder)).toEqual(['package.json'])
})

test('an install that was cut off is done again from nothing', async () => {
  const { folder, ensure } = await projectFolder({ 'package.json': manifest })
  // Writes `three` as well as `half` before it fails, so the presence of the wanted package can't
  // be taken as proof of a finished install.
  const fail = async () => {
    await write(folder, { 'node_modules/half/package.json': '{}', 'node_modules/three/package.json': '{}' })
    throw new Error('Stopped')
  }
  await expect(ensure({ run: fail })).rejects.toThrow('Stopped')
  expect(await ensure()).toBe(1)
  // `half` is gone, so the second install didn't build on the leftovers of the first.
  expect(await readdir(join(folder, 'node_modules'))).toEqual(['.brivalto-dependencies.json', 'three'])
  expect(await readdir(folder)).not.toContain('.brivalto-install-pending')
})

// A failed version change is still due at the next plain start, hence one run. `force` holds for
// its own start only, and the old packages still fit the manifest, hence none.
test.each([
  { change: 'a new version', next: { dependencies: { three: '2' } }, options: {}, runsAfter: 1 },
  { change: 'a wish to install anew', next: manifest, options: { force: true }, runsAfter: 0 },
])('packages outlast an install for $change that fails', async ({ next, options, runsAfter }) => {
  const { folder, ensure } = await projectFolder({ 'package.json': manifest })
  await ensure()
  await write(folder, { 'node_modules/by-hand/package.json': '{}', 'package.json': next })
  const before = (await readdir(folder, { recursive: true })).toSorted()
  // Both kinds of failure must spare the packages. The second one starts from the state that the
  // first has left.
  for (const error of [new InstallRefusedError('No network'), new Error('Stopped')]) {
    const run = () => Promise.reject(error)
    await expect(ensure({ ...options, run })).rejects.toThrow(error.message)
    const after = await readdir(folder, { recursive: true })
    // The marker of an unfinished install may stay after a failure, so it is left out; every other
    // path must be as before.
    expect(after.filter((path) => path !== '.brivalto-install-pending').toSorted()).toEqual(before)
  }
  expect(await ensure()).toBe(runsAfter)
})

test('an install adds to what is there, also after one that failed', async () => {
  const { folder, ensure } = await projectFolder({ 'package.json': manifest })
  await ensure()
  await write(folder, {
    'node_modules/by-hand/package.json': '{}',
    'package.json': { dependencies: { three: '2' } },
  })
  // This fake fails before it writes anything, so version 2 is still due and the next start runs
  // the package manager once.
  const run = () => Promise.reject(new InstallRefusedError('No network'))
  await expect(ensure({ run })).rejects.toThrow('No network')
  expect(await ensure()).toBe(1)
  expect(await readdir(join(folder, 'node_modules'))).toContain('by-hand')
})

test('packages that a refused install has left are installed again', async () => {
  const { folder, ensure } = await projectFolder({ 'package.json': manifest })
  // In contrast to a failure that touches nothing, this one leaves `three` in place, and the next
  // start must still not count it as installed.
  const run = async () => {
    await write(folder, { 'node_modules/three/package.json': '{}' })
    throw new InstallRefusedError('three could not be built')
  }
  await expect(ensure({ run })).rejects.toThrow('three could not be built')
  expect(await ensure()).toBe(1)
})

test('packages that someone else installed are taken as they are', async () => {
  // No install ran here before, so only the folder of `three` shows that the dependency is there.
  const { ensure } = await projectFolder({
    'package.json': manifest,
    'node_modules/three/package.json': '{}',
  })
  expect(await ensure()).toBe(0)
})

test.each([
  { member: 'packages/game', counts: true },
  { member: 'packages/old', counts: false },
  { member: 'packages/dist', counts: false },
  { member: 'other', counts: false },
])('a dependency of $member counts in a workspace: $counts', async ({ member, counts }) => {
  const { folder, ensure } = await projectFolder({
    'pnpm-workspace.yaml': 'packages:\n  - ./packages/*/\n  - "!packages/old"\n  - ../outside\n',
    'packages/game/package.json': {},
  })
  // Sets the state to compare with; its own count doesn't matter.
  await ensure()
  await write(folder, { [`${member}/package.json`]: manifest })
  expect(await ensure()).toBe(counts ? 1 : 0)
})

// Without `configured`, the command decides: `next dev` starts a server and gets arguments, `next
// build` doesn't. An empty list turns the arguments off, and a placeholder is filled in wherever
// it occurs, so `{port}{port}` becomes `50005000`.
test.each([
  { command: 'vite --open', args: ['--host', '127.0.0.1', '--port', '5000', '--strictPort'] },
  { command: 'node_modules/.bin/vite', args: ['--host', '127.0.0.1', '--port', '5000', '--strictPort'] },
  { command: 'vitest', args: [] },
  { command: 'next dev', args: ['--hostname', '127.0.0.1', '--port', '5000'] },
  { command: 'next build', args: [] },
  { command: 'nuxi dev', args: ['--host', '127.0.0.1', '--port', '5000'] },
  { command: 'webpack serve', args: ['--host', '127.0.0.1', '--port', '5000'] },
  { command: 'vite', configured: [], args: [] },
  { command: 'vite', configured: ['-p={port}{port}', '{host}'], args: ['-p=50005000', '127.0.0.1'] },
])('"$command" with $configured listens by $args', ({ command, configured, args }) => {
  expect(previewScriptArguments(command, 5000, configured)).toEqual(args)
})

// A lockfile or a `workspaces` entry, even an empty one, makes the outer folder the owner; a bare
// package.json doesn't. A lockfile in the project itself wins over one further up.
test.each([
  { files: { 'pnpm-lock.yaml': '' }, owner: '.' },
  { files: { 'package.json': { workspaces: [] } }, owner: '.' },
  { files: { 'packages/game/package-lock.json': '{}', 'yarn.lock': '' }, owner: 'packages/game' },
  { files: { 'package.json': {} }, owner: 'packages/game' },
])('with $files the packages are installed in $owner', async ({ files, owner }) => {
  const { folder } = await projectFolder({ 'packages/game/index.html': '', ...files })
  expect(await previewDependencyDirectory(folder, join(folder, 'packages/game'))).toBe(join(folder, owner))
})

// Here the project itself is the opened folder, and the search goes above it. A folder there owns
// the packages only if its workspace patterns name the project; a package.json that can't be
// parsed is passed over, even beside a lockfile.
test.each([
  { files: { 'package.json': { workspaces: ['packages/*'] } }, owner: '.' },
  { files: { 'pnpm-workspace.yaml': 'packages: [packages/*]' }, owner: '.' },
  { files: { 'package.json': { workspaces: ['tools/*'] } }, owner: 'packages/game' },
  { files: { 'package.json': 'half writ', 'package-lock.json': '{}' }, owner: 'packages/game' },
])('a project below $files has its packages in $owner', async ({ files, owner }) => {
  const { folder } = await projectFolder({ 'packages/game/package.json': {}, ...files })
  const project = join(folder, 'packages/game')
  expect(await previewDependencyDirectory(project, project)).toBe(join(folder, owner))
})
