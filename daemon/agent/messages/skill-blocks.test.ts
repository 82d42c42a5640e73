/*
 * Tests how Skill names are found in a message, and that the blocks put in front of a message can
 * be taken off again. The second test uses a real temporary folder because the Skill's text is
 * read from disk.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { skillMentionRanges } from '#shared/skills/skill-mentions.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { skillBlocksPrompt, withoutSkillBlocks } from './skill-blocks.ts'

test.each([
  { text: 'Use $art and $art then $5', names: ['art', 'art'] },
  { text: 'a$art $artistic ($art)', names: [] },
  { text: '$art. And $art)', names: ['art', 'art'] },
  { text: 'See $art.md', names: [] },
  { text: '$art，画一只狐狸。再用 $art画猫头鹰 $art。', names: ['art', 'art', 'art'] },
])('"$text" names $names', ({ text, names }) => {
  // The expected ranges include the dollar sign while the reported name doesn't, hence the two
  // separate assertions. Full-width punctuation ends a mention, but ".md" directly after the name
  // prevents one.
  const ranges = skillMentionRanges(text, ['art'])
  expect(ranges.map(({ name }) => name)).toEqual(names)
  expect(ranges.map(({ start, end }) => text.slice(start, end))).toEqual(names.map((name) => `$${name}`))
})

test('a message carries each Skill that it names once, and reads back without them', async () => {
  const folder = await temporaryFolder()
  const filePath = join(folder, 'SKILL.md')
  await writeFile(filePath, '---\nname: art\n---\n\nDraw well.\n')
  // The second Skill has no file on disk, so it must add no block and cause no failure.
  const skills = [
    { name: 'art', filePath, baseDir: folder },
    { name: 'gone', filePath: join(folder, 'gone.md'), baseDir: folder },
  ]
  const prompt = 'Use $art and $art with $gone'
  const sent = await skillBlocksPrompt(prompt, skills)
  expect(sent).toBe(
    `<skill name="art" location="${filePath}">\nReferences are relative to ${folder}.\n\nDraw well.\n</skill>\n\n${prompt}`,
  )
  expect(withoutSkillBlocks(sent)).toBe(prompt)
  expect(await skillBlocksPrompt('Nothing named', skills)).toBe('Nothing named')
})
