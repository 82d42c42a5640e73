import { join } from 'node:path'
import { readProjectText } from '../../core/files/bounded-read.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { entryStatus } from '../../core/files/real-folder.ts'

/** Scripts and styles without which a page stays white. A missing icon does no harm. */
const LOADED_FILE =
  /<(?:script|link)\b[^>]*?\s(?:src|href)\s*=\s*["']?(\/[^/"'\s>?#][^"'\s>?#]*\.(?:css|m?js))\b/gi

/**
 * The first file of the game that its page loads by an address like "/main.js". It works in the preview, but published
 * games are served from a folder.
 */
export async function findRootAddress(folder: string): Promise<string | undefined> {
  const page = await readProjectText(join(folder, 'index.html')).catch(ifMissing(''))
  for (const [, address] of page.replace(/<!--.*?-->/gs, '').matchAll(LOADED_FILE))
    if ((await entryStatus(join(folder, address!)))?.isFile()) return address
  return undefined
}
