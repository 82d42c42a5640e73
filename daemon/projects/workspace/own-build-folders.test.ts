import { execFileSync } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { readOwnBuildFolders } from './own-build-folders.ts'

const OUTPUT = { 'dist/main.js': '', 'build/a.js': '', 'out/a.js': '' }
const scripts = (commands: object) => ({ 'package.json': JSON.stringify({ scripts: commands }) })

test.each<{ game: string; files: Record<string, string>; tracked?: string[]; own: string[] }>([
  { game: 'with builds', files: { 'index.html': '<script src="src/main.ts">' }, own: [] },
  {
    game: 'with a library in "build"',
    files: { 'index.html': '<script src="https://a.test/dist/a.js"></script><script src=./build/three.js>' },
    own: ['build'],
  },
  {
    game: 'whose scripts load models',
    files: {
      'index.html': '<script type="module" src="/js/main.js?v=2"></script>',
      'js/main.js': "import './ship.js'",
      'js/ship.js': "loader.load('dist/models/ship.glb')",
      ...scripts({ start: 'http-server' }),
    },
    own: ['dist'],
  },
  {
    game: 'whose page loads what a script builds',
    files: { 'index.html': '<script src="dist/main.js"></script>', ...scripts({ watch: 'tsc --watch' }) },
    own: [],
  },
  {
    game: 'whose page lies beside its bundled script',
    files: { 'dist/index.html': '<script src="main.js"></script>', ...scripts({ build: 'rollup -c' }) },
    own: ['dist'],
  },
  {
    game: 'whose page is built',
    files: { 'dist/index.html': '<script src="main.js"></script>', ...scripts({ build: 'next build' }) },
    own: [],
  },
  {
    game: 'that lies in "build"',
    files: { '.brivalto/settings.json': '{"startupDirectory":"build"}' },
    own: ['build'],
  },
  {
    game: 'in git with its output',
    files: { ...scripts({ build: 'vite build' }), 'out/.gitkeep': '' },
    tracked: ['dist/main.js', 'out/.gitkeep'],
    own: ['dist'],
  },
  {
    game: 'with a large generated table',
    files: { 'index.html': '<script src="table.js"></script>', 'table.js': 't=5;'.repeat(250_000) },
    own: [],
  },
  {
    game: 'whose git index is cut off',
    files: { '.git/index': `DIRC\0\0\0\x02${'x'.repeat(200)}` },
    own: [],
  },
])('a game $game keeps its own files in $own', async ({ files, tracked, own }) => {
  const workspace = await temporaryFolder()
  for (const [path, text] of Object.entries({ ...OUTPUT, ...files })) {
    await mkdir(dirname(join(workspace, path)), { recursive: true })
    await writeFile(join(workspace, path), text)
  }
  if (tracked) {
    execFileSync('git', ['init', '--quiet'], { cwd: workspace })
    execFileSync('git', ['add', ...tracked], { cwd: workspace })
  }
  expect(await readOwnBuildFolders(workspace)).toEqual(own)
})

test.each(['.git', '.git/index'])('a pipe at %s is not read', async (path) => {
  const workspace = await temporaryFolder()
  await mkdir(dirname(join(workspace, path)), { recursive: true })
  await mkdir(join(workspace, 'dist'))
  execFileSync('mkfifo', [join(workspace, path)])
  expect(await readOwnBuildFolders(workspace)).toEqual([])
})
