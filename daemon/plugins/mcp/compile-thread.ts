import { globSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { serveThread } from '../../core/threads.ts'
import { adapterCompiler } from './adapter-compiler.ts'

const work = {
  /** Fills the cache with the adapter's modules that it lacks. */
  compile(cacheDirectory: string) {
    const compiler = adapterCompiler(cacheDirectory)
    const folder = dirname(fileURLToPath(compiler.esmResolve('pi-mcp-adapter')))
    for (const name of globSync('*.ts', { cwd: folder })) {
      const filename = join(folder, name).replaceAll('\\', '/') // part of the cache key, as the loader spells it
      compiler.transform({ filename, source: readFileSync(filename, 'utf8'), ts: true, async: true })
    }
  },
}
export type CompileWork = typeof work

serveThread(work)
