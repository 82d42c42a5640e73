/*
 * Adds up the gzipped size of the stylesheet and two scripts in the checked-out page SDK and
 * reports it in units of 1,000 bytes.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { checkoutSdk } from '../daemon/plugins/pages/server/sdk-folder.ts'
import type { Bench } from './run.ts'

/** All that a plugin's page loads from the application. */
const bench: Bench = async () => {
  const folder = await checkoutSdk()
  // Each file is compressed separately, so repetition between files saves nothing.
  let bytes = 0
  for (const file of ['plugin-ui.css', 'index.js', 'ui/1/index.js'])
    bytes += gzipSync(await readFile(join(folder, file))).length
  return [
    {
      what: 'The page SDK with its components and stylesheet, gzipped',
      ours: bytes / 1000,
      unit: 'KB',
      limit: 40,
    },
  ]
}
export default bench
