/*
 * Checks which guides of a web story are replaced, extended or left alone, using a temporary
 * folder and a list of known hashes passed in place of the built-in one.
 */
import { createHash } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { STORY_GUIDES } from './story-guide-texts.ts'
import { refreshStoryGuides } from './story-guides.ts'

const OLD_GUIDE = '# Story\nUse the editor.\n'
const written = {
  'AGENTS.md': new Set([createHash('sha256').update(OLD_GUIDE).digest('hex')]),
  'README.md': new Set<string>(),
}

async function refreshed(guide: string, { isStory = true } = {}) {
  const folder = await temporaryFolder()
  await writeFile(join(folder, 'graph.json'), '{}')
  await writeFile(join(folder, 'index.html'), '')
  if (isStory) await mkdir(join(folder, 'story'))
  await writeFile(join(folder, 'AGENTS.md'), guide)
  // Runs twice so that a refresh that isn't stable, such as one adding its note again, shows in
  // the result.
  await refreshStoryGuides(folder, written)
  await refreshStoryGuides(folder, written)
  return readFile(join(folder, 'AGENTS.md'), 'utf8')
}

test('a guide that nobody changed becomes the current one, whatever its line ends', async () => {
  // The known hash was made with `\n`, so the `\r\n` text matches only because line ends are
  // normalised before hashing.
  expect(await refreshed(OLD_GUIDE.replaceAll('\n', '\r\n'))).toBe(STORY_GUIDES['AGENTS.md'])
  expect(await refreshed(OLD_GUIDE, { isStory: false })).toBe(OLD_GUIDE)
})

test('a changed guide of the old editor keeps its text and gets one note', async () => {
  const text = await refreshed('# Playable Nodes Project\n\nMy rules.\n\n')
  // `[^#]+` allows no further heading, so a second note would fail the match.
  expect(text).toMatch(
    /^# Playable Nodes Project\n\nMy rules\.\n\n## Brivalto no longer has a Story editor\n\n[^#]+\n$/,
  )
  expect(await refreshed('# My own\n')).toBe('# My own\n')
})
