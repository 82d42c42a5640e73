// Builds the two scripts that the page server hands out. A page's policy allows no chunks, so each is one file.
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { rolldown } from 'rolldown'
import { replaceFile } from '../../daemon/core/files/atomic-file.ts'

const here = import.meta.dirname
const HOST = join(here, 'index.js')

await bundle('src/host/index.ts', HOST)
const litLicence = await readFile(new URL('LICENSE', import.meta.resolve('lit')), 'utf8')
await bundle('src/components/index.ts', join(here, 'ui/1/index.js'), `/*! Lit\n\n${litLicence}*/\n`)

async function bundle(entry: string, target: string, banner = '') {
  await using build = await rolldown({
    input: join(here, entry),
    platform: 'browser',
    // The components share the page's one connection.
    plugins: [
      {
        name: 'host',
        resolveId: (id) =>
          id === '../../index.js' ? { id: '/_brivalto/plugin-ui.js', external: 'absolute' } : null,
      },
    ],
  })
  const [chunk] = (await build.generate({ format: 'esm', minify: true, comments: false })).output
  // Another service of this checkout may be serving the file.
  await writeFile(`${target}.${process.pid}.tmp`, banner + chunk.code)
  await replaceFile(`${target}.${process.pid}.tmp`, target)
}
