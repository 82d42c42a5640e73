import { glob, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** Builds the interface when its sources are newer than the last build. */
export async function buildInterface(root: string): Promise<string> {
  const folder = join(root, 'dist', 'renderer')
  const stamp = join(folder, '.built-from')
  const newest = await newestChange(root)
  if ((await readFile(stamp, 'utf8').catch(() => '')) === newest) return folder
  console.log('Building the interface…')
  const { build } = await import('vite')
  await build({ root: join(root, 'renderer'), configFile: join(root, 'vite.config.ts'), logLevel: 'error' })
  await writeFile(stamp, newest)
  return folder
}

async function newestChange(root: string) {
  const times: Promise<number>[] = []
  const patterns = ['renderer/**/*', 'shared/**/*.ts', 'package-lock.json', 'vite.config.ts']
  for await (const file of glob(patterns, { cwd: root })) {
    times.push(stat(join(root, file)).then(({ mtimeMs }) => mtimeMs))
  }
  return `${times.length} files, ${Math.max(...(await Promise.all(times)))}`
}
