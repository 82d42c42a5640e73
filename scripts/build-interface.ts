// Builds the interface into `dist/renderer` when its sources changed. Run it as a process of its own: the builder reads
// NODE_ENV, and needs much memory.
import { hash } from 'node:crypto'
import { readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { replaceFile } from '../daemon/core/files/atomic-file.ts'
import { removeFolder } from '../daemon/core/files/remove-folder.ts'
import { sourceState } from './source-state.mjs'

const STAMP = '.built-from'

const root = dirname(import.meta.dirname)
const folder = join(root, 'dist', 'renderer')
const settings = Object.entries(process.env)
  .filter(([name]) => name.startsWith('VITE_'))
  .map((setting) => setting.join('='))
  .toSorted()
const sources = sourceState({
  folders: ['renderer', 'shared', 'scripts'],
  files: ['CHANGELOG.md', 'package.json', 'package-lock.json', 'vite.config.ts'],
  isSource: (path) => !/\.test\.tsx?$/.test(path),
})
const state = hash('sha256', JSON.stringify([sources, settings]))
if (!(await isBuilt())) await buildInterface()

async function buildInterface() {
  console.log('Building the interface…')
  process.env.NODE_ENV = 'production' // a test runner's own would choose React's development build
  const { build } = await import('vite')
  const outDir = `${folder}.${process.pid}`
  try {
    await build({
      root: join(root, 'renderer'),
      configFile: join(root, 'vite.config.ts'),
      logLevel: 'error',
      build: { outDir },
    })
    await writeFile(join(outDir, STAMP), state)
    if (await isBuilt()) return // another start was faster, and is serving its files
    await removeFolder(folder)
    await replaceFile(outDir, folder)
  } finally {
    await removeFolder(outDir)
  }
}

async function isBuilt() {
  return (await readFile(join(folder, STAMP), 'utf8').catch(() => '')) === state
}
