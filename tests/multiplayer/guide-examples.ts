/*
 * Reads the SDK's guides once, on import, and turns their titled code blocks into file sets that
 * `writeFiles` can lay out in a folder.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'

type Files = Record<string, string>

/** The files of each "Example:" section of the guides, by its name. */
export const examples = await readExamples()

export async function writeFiles(folder: string, files: Files) {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true })
    await writeFile(join(folder, path), text)
  }
}

async function readExamples() {
  const found: Record<string, Files> = {}
  for (const name of ['multiplayer', 'sdk', 'saves']) {
    const guide = await readFile(
      new URL(`../../packages/game-sdk/guides/${name}.md`, import.meta.url),
      'utf8',
    )
    for (const section of guide.split(/^#+ /m)) {
      const example = /^Example: (\w+)/.exec(section)?.[1]
      for (const [, info, code] of section.matchAll(/^```(.+)\n([^]*?)^```$/gm)) {
        const path = /title="(.+)"/.exec(info!)?.[1]
        // Thrown during import, so one stray block fails each test file that uses the examples.
        if (!example || !path) throw new Error(`${name}.md has code that belongs to no example:\n${code}`)
        // Sections with the same example name are merged, and a repeated path keeps the later
        // text.
        found[example] = { ...found[example], [path]: code! }
      }
    }
  }
  return found
}
