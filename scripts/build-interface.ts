import { hash } from 'node:crypto'
import { glob, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

const SOURCES = [
  'renderer/**/*',
  'shared/**/*.ts',
  'package.json',
  'package-lock.json',
  'vite.config.ts',
  'scripts/canvas-checkers.ts',
]

/** Builds the interface when its sources changed since the last build. */
export async function buildInterface(root: string): Promise<string> {
  const folder = join(root, 'dist', 'renderer')
  const stamp = join(folder, '.built-from')
  const state = await sourceState(root)
  if ((await readFile(stamp, 'utf8').catch(() => '')) === state) return folder
  console.log('Building the interface…')
  const { build } = await import('vite')
  await build({ root: join(root, 'renderer'), configFile: join(root, 'vite.config.ts'), logLevel: 'error' })
  await writeFile(stamp, state)
  return folder
}

/** Names, sizes and times, as for the service. */
async function sourceState(root: string) {
  const files = await Array.fromAsync(glob(SOURCES, { cwd: root }))
  const states = files.toSorted().map(async (file) => {
    const { size, mtimeMs } = await stat(join(root, file))
    return `${file} ${size} ${mtimeMs}`
  })
  return hash('sha256', (await Promise.all(states)).join('\n'))
}
