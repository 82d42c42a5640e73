// Builds the interface into `dist/renderer` when its sources changed. Run it as a process of its own: the builder reads
// NODE_ENV, and needs much memory.
import { hash } from 'node:crypto'
import { glob, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'

const SOURCES = [
  'renderer/**/*',
  'shared/**/*.ts',
  'CHANGELOG.md',
  'package.json',
  'package-lock.json',
  'vite.config.ts',
  'scripts/build-interface.ts',
]
const STAMP = '.built-from'

const root = dirname(import.meta.dirname)
const folder = join(root, 'dist', 'renderer')
const state = await sourceState()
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
    await rm(folder, { recursive: true, force: true })
    await rename(outDir, folder)
  } finally {
    await rm(outDir, { recursive: true, force: true })
  }
}

async function isBuilt() {
  return (await readFile(join(folder, STAMP), 'utf8').catch(() => '')) === state
}

/** Names, sizes and times, as for the service. */
async function sourceState() {
  const files = await Array.fromAsync(glob(SOURCES, { cwd: root }))
  const states = files.toSorted().map(async (file) => {
    const { size, mtimeMs } = await stat(join(root, file))
    return `${file} ${size} ${mtimeMs}`
  })
  return hash('sha256', (await Promise.all(states)).join('\n'))
}
