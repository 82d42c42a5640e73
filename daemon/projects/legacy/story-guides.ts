import { hash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { readProjectText } from '../../core/files/bounded-read.ts'
import { STORY_GUIDES } from './story-guide-texts.ts'

const EDITOR_GUIDE = '# Playable Nodes Project'
const STORY_GUIDE_NOTE = '## Brivalto no longer has a Story editor'
const NOTE_TEXT =
  "This story is a web game. Brivalto no longer has the Story editor, the `playable_add_node` and `playable_check` tools, or runtime updates for `story/`. Where this file mentions them, change `graph.json` and the Scenes' files directly, and treat `story/` as this project's own code. Review the static web game's publishing contents for drafts and unused media."

/** SHA-256 of the guides that earlier releases wrote, with Unix line ends. An unlisted guide counts as the person's own. */
const WRITTEN: Record<keyof typeof STORY_GUIDES, ReadonlySet<string>> = {
  'AGENTS.md': new Set(),
  'README.md': new Set(),
}

/** Brings the guides of a web story up to date; a guide that the person changed keeps its text. */
export async function refreshStoryGuides(folder: string, written = WRITTEN) {
  if (!(await isWebStory(folder))) return
  for (const name of ['AGENTS.md', 'README.md'] as const) {
    const path = join(folder, name)
    const text = await readProjectText(path).catch(() => undefined)
    if (text === undefined) continue

    if (written[name].has(digest(text))) await writeFileAtomic(path, STORY_GUIDES[name], { mode: 0o666 })
    else if (name === 'AGENTS.md' && text.startsWith(EDITOR_GUIDE) && !text.includes(STORY_GUIDE_NOTE))
      await writeFileAtomic(path, `${text.trimEnd()}\n\n${STORY_GUIDE_NOTE}\n\n${NOTE_TEXT}\n`, {
        mode: 0o666,
      })
  }
}

async function isWebStory(folder: string) {
  const [graph, page, runtime] = await Promise.all(
    ['graph.json', 'index.html', 'story'].map((name) => stat(join(folder, name)).catch(() => undefined)),
  )
  return Boolean(graph?.isFile() && page?.isFile() && runtime?.isDirectory())
}

/** A checkout may have given the file Windows line ends. */
function digest(text: string) {
  return hash('sha256', text.replaceAll('\r\n', '\n'))
}
