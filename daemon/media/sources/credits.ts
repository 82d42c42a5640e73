import { lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { CREDITS_FILE, type Credit } from '#shared/media/library-sources.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'

const HEADER = '# Credits\n\nAssets from others, with the credit their licenses ask for.\n\n'

/** Keeps the credits file at each workspace's root. */
export class CreditsStore {
  #writes = new KeyedQueue()

  /** Adds a line for a file; `false` when its path is credited already. */
  addCredit(
    workspace: string,
    { path, name }: { path: string; name: string },
    credit: Credit,
  ): Promise<boolean> {
    return this.#writes.run(workspace, async () => {
      const file = join(workspace, CREDITS_FILE)
      const status = await lstat(file).catch(ifMissing(undefined))
      // Through a link, the text of a file outside the project would be copied into it.
      if (status && !status.isFile()) throw new Error(`${CREDITS_FILE} is not a file in the project`)
      const text = await readFile(file, 'utf8').catch(ifMissing(HEADER))
      if (text.includes(`\`${path}\``)) return false

      const start = text.endsWith('\n') ? text : `${text}\n`
      await writeFileAtomic(file, `${start}${creditLine(path, name, credit)}\n`, {
        mode: status?.mode ?? 0o666,
      })
      return true
    })
  }
}

function creditLine(path: string, name: string, { author, license, url }: Credit) {
  const parts = [author ? `${name} by ${author}` : name, license, url && `<${url}>`]
  return `- \`${path}\`: ${parts.filter(Boolean).join(', ')}`.replace(/[\r\n]+/g, ' ')
}
