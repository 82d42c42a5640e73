/*
 * Checks which files of a plugin folder get published, how they are staged and how they are packed
 * into an archive. Real tools serve as the judge where there is one: the file list is compared
 * with that of npm pack, and the archive is opened with unzip. Every test writes its own plugin
 * into a fresh folder first, then adds by hand what plain files can't express, such as links,
 * modes or sizes.
 */
import { execFile } from 'node:child_process'
import { existsSync, writeFileSync } from 'node:fs'
import { chmod, mkdir, readdir, symlink, truncate, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import {
  packRelease,
  publishedFiles,
  stagePublished,
} from '../../../daemon/plugins/market/plugin-pack/index.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { writePlugin, type TestPlugin } from '../plugin-folders.ts'
import { npmPack } from './plugin-hosts.ts'

const run = promisify(execFile)
const MANIFEST = '.brivalto-plugin/plugin.json'
/**
 * Gives each name an empty file, for cases where just the path matters.
 */
const empty = (...names: string[]) => Object.fromEntries(names.map((name) => [name, '']))
const npmPackage = (fields: object = {}, name = 'kit') => ({ name, version: '1.0.0', ...fields })

/**
 * The plugin sits one level down in the temporary folder, so siblings like "kit-staged" and
 * "../private" stay inside it too.
 */
async function folderWith(files: TestPlugin['files'], manifest?: object) {
  return writePlugin(join(await temporaryFolder(), 'kit'), { files, manifest })
}

// The expected list isn't written down but taken from npm itself, so a case needs no more than the
// files that bring out a rule. In the last one a and b depend on each other, which a search
// through dependencies must survive.
test.each<[string, TestPlugin['files']]>([
  [
    'a files list with commands and a main file',
    {
      'package.json': npmPackage({
        files: ['lib', '!lib/secret.js', '*.md'],
        bin: './cli.js',
        main: 'start.js',
      }),
      ...empty(
        'lib/a.js',
        'lib/secret.js',
        'lib/.DS_Store',
        'cli.js',
        'start.js',
        'other.js',
        'LICENSE',
        'a.md',
      ),
    },
  ],
  [
    'a folder of commands',
    {
      'package.json': npmPackage({ files: ['lib'], directories: { bin: './tools' } }),
      ...empty('lib/a.js', 'tools/a.js', 'tools/.hidden', 'tools/sub/b.js'),
    },
  ],
  [
    'nested ignore files',
    {
      'package.json': npmPackage(),
      '.gitignore': 'dist\n*.log\n!keep.log',
      'sub/.npmignore': '*.png',
      ...empty(
        'dist/a.js',
        'a.log',
        'keep.log',
        'sub/a.png',
        'sub/é b.txt',
        '@at/a.js',
        '.npmrc',
        'yarn.lock',
        'a.orig',
      ),
    },
  ],
  [
    'bundled dependencies',
    {
      'package.json': npmPackage({
        dependencies: { a: '*', '@s/c': '*', plain: '*', absent: '*' },
        devDependencies: { dev: '*' },
        bundledDependencies: ['a', '@s/c', 'dev', 'absent'],
      }),
      'node_modules/a/package.json': npmPackage({ dependencies: { b: '*' }, files: ['index.js'] }, 'a'),
      'node_modules/b/package.json': npmPackage({ dependencies: { a: '*' } }, 'b'),
      'node_modules/@s/c/package.json': npmPackage({}, '@s/c'),
      'node_modules/dev/package.json': npmPackage({}, 'dev'),
      'node_modules/plain/package.json': npmPackage({}, 'plain'),
      ...empty('node_modules/a/index.js', 'node_modules/a/test.js', 'node_modules/b/index.js'),
    },
  ],
])('publishes what the real npm pack does: %s', async (_, files) => {
  const folder = await folderWith(files)
  // Every case gets a symbolic link, and in the first one the pattern "*.md" even matches its
  // name.
  await symlink('package.json', join(folder, 'link.md'))
  const [ours, npm] = await Promise.all([
    publishedFiles(folder),
    npmPack(folder, join(folder, '..'), '--dry-run'),
  ])
  // Only npm's list is sorted here, so publishedFiles has to return its own in plain sort() order.
  expect(ours).toEqual(npm.files.map(({ path }) => path).sort())
})

test('a folder without package.json publishes no dependencies and no lock files at its top', async () => {
  // The lock file is left out at the top but kept in "sub", where it is an ordinary file.
  const folder = await folderWith(empty('node_modules/a/a.js', 'yarn.lock', 'sub/yarn.lock', '.git/HEAD'))
  expect(await publishedFiles(folder)).toEqual([MANIFEST, 'sub/yarn.lock'])
})

// Each case has the expected error, the files and an optional step for what can't be written as a
// file's text. The pipe would block a reader that simply opened it. Truncating reaches 50 MiB
// without writing the data, and 5000 empty files plus the manifest make 5001.
test.each<[string, TestPlugin['files'], ((folder: string) => Promise<unknown>)?]>([
  ["package.json isn't JSON", { 'package.json': '{' }],
  ["package.json isn't an object", { 'package.json': 'null' }],
  [
    'node_modules/a/package.json: files must be a list of paths',
    { 'package.json': { bundleDependencies: ['a'] }, 'node_modules/a/package.json': { files: [1] } },
  ],
  [
    'the bundled dependency ../../private lies outside the folder',
    { 'package.json': { bundleDependencies: ['../../private'] }, '../private/package.json': {} },
  ],
  [
    'the bundled dependency a lies outside the folder',
    { 'package.json': { bundleDependencies: ['a'] }, '../private/package.json': {}, 'node_modules/b': '' },
    (folder) => symlink('../../private', join(folder, 'node_modules/a')),
  ],
  ['is not a file', {}, (folder) => run('mkfifo', [join(folder, '.npmignore')])],
  ['package is too large', empty('large'), (folder) => truncate(join(folder, 'large'), 50 * 1024 * 1024)],
  [
    'too many files',
    {},
    async (folder) =>
      Array.from({ length: 5000 }, (_, number) => writeFileSync(join(folder, `${number}`), '')),
  ],
])('staging writes nothing: %s', async (message, files, prepare) => {
  const folder = await folderWith(files)
  await prepare?.(folder)
  await expect(stagePublished(folder, `${folder}-staged`)).rejects.toThrow(message)
  // The folder must not even exist, so all checks have to come before the first write.
  expect(existsSync(`${folder}-staged`)).toBe(false)
})

// npm leaves .gitignore files out of packages, so templates carry them without the dot and staging
// puts it back.
test("staging restores the templates' ignore files", async () => {
  const projectTypes = [{ id: 'maze', title: 'Maze', template: './template', preview: 'web' }]
  // Only the file below the declared template folder is renamed. The one at the top is no part of
  // a template and keeps its name.
  const folder = await folderWith(empty('gitignore', 'template/deep/gitignore'), {
    contributes: { projectTypes },
  })
  await stagePublished(folder, `${folder}-staged`)
  const staged = await readdir(`${folder}-staged`, { recursive: true })
  // The filter matches both spellings, so a file left under its old name next to the new one would
  // show up.
  expect(staged.filter((name) => name.endsWith('gitignore')).sort()).toEqual([
    'gitignore',
    'template/deep/.gitignore',
  ])
})

test('a release archive passes unzip and is the same twice', async () => {
  const folder = await folderWith({ 'run.sh': 'true' })
  // Executable for the owner alone, yet the archive must list it as rwxr-xr-x, so the packed modes
  // don't depend on the local ones.
  await chmod(join(folder, 'run.sh'), 0o700)
  // An empty folder must leave no trace in the file list.
  await mkdir(join(folder, 'empty'))
  const { archive } = await packRelease(folder)
  // Changes the file's time between the two runs, which would alter the second archive if local
  // times went into it.
  await utimes(join(folder, 'run.sh'), 1, 1)
  expect(await packRelease(folder)).toEqual({ archive, files: [MANIFEST, 'run.sh'] })

  await writeFile(`${folder}.zip`, archive)
  // Reads every entry and compares its checksum, and fails the test through a non-zero exit code.
  await run('unzip', ['-t', `${folder}.zip`])
  const { stdout } = await run('unzip', ['-Z', `${folder}.zip`])
  // Both entries carry the same fixed date, and the manifest comes before run.sh.
  expect(stdout).toMatch(/-rw-r--r--.* 26-Jan-01 00:00 \.brivalto.*\n-rwxr-xr-x.* 26-Jan-01 00:00 run\.sh/)
})
