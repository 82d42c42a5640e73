/*
 * Tests the conversion of Skills on real temporary folders, from reading links up to the finished
 * plugin. The first three tests go through copied, which writes the given files, runs copySkills
 * and returns its result with the files it made. The refusals call copySkills directly, since they
 * need symbolic links or a huge file and expect a rejected promise. The last test runs
 * packageSkills, which puts an icon, a manifest and texts around the same copying.
 */
import { mkdir, readdir, readFile, symlink, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writePlugin } from '../../../../tests/plugins/plugin-folders.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { copySkills } from './copy-skills.ts'
import { packageSkills } from './index.ts'
import { linkDestinations } from './markdown-links.ts'

const ICON = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1"><path d="M0 0h1v1z" /></svg>'

/** A repository without a manifest. */
async function repository(files: Record<string, string>) {
  const root = await temporaryFolder()
  await writePlugin(root, { files })
  return root
}

async function copied(files: Record<string, string>, declared = ['skills'], description?: string) {
  const root = await repository(files)
  // Only the parent exists: copySkills makes the folder itself, and its mkdir fails on one that is
  // there.
  const output = join(await temporaryFolder(), 'out')
  const result = await copySkills(root, declared, output, { label: 'Pack', description })
  const read = (path: string) => readFile(join(output, path), 'utf8')
  const paths = (await readdir(output, { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name).slice(output.length + 1))
  return { ...result, read, files: paths.sort() }
}

test('Skills are copied clean, under names of their own, with links to where the files now are', async () => {
  const { skills, notes, files, read } = await copied({
    'skills/a/SKILL.md': `---
# Kept
name: Foo Bar
description: |
  One
  Two
---
[own](../a/notes.md#top) [stays](notes.md) [web](https://a.test/) [other](../other/deep/x%20y.md)
![pic](../../docs/a%20b.png "Title") [again]: not a link
[guide]: ../../docs/guide.md#one
\`[code](../other/notes.md)\`
\`\`\`
[code](../other/notes.md)
\`\`\`
[root](/etc/passwd) [up](../../../secret) [hidden](../../.env) [none](../../docs/none.md)
`,
    'skills/a/notes.md': 'Notes',
    'skills/a/.hidden': '',
    'skills/a/_shared/own.md': 'Own',
    'skills/a/nested/SKILL.md': 'No front matter\r\n',
    'skills/other/SKILL.md': '---\nname: Foo Bar\ndescription: Other\n---\n',
    'skills/other/deep/x y.md': '',
    'docs/a b.png': 'PNG',
    'docs/guide.md': 'Guide',
    '.env': 'KEY=1',
  })
  // Folders are named in sorted order, so "skills/a" gets foo-bar before "skills/other" wants it
  // too. The nested Skill declares no name and takes its folder's.
  expect(skills).toEqual({
    'skills/a/SKILL.md': 'foo-bar',
    'skills/a/nested/SKILL.md': 'nested',
    'skills/other/SKILL.md': 'foo-bar-2',
  })
  expect(notes).toEqual([
    'Skill "Foo Bar" is named foo-bar',
    'Skill "Foo Bar" is named foo-bar-2',
    'docs/a b.png is copied into the Skill',
    'docs/guide.md is copied into the Skill',
  ])
  // The Skill brings a "_shared" folder of its own, which is copied before links are rewritten, so
  // the linked files go to "_shared-2". The nested Skill gets its own folder instead of a copy
  // inside foo-bar.
  expect(files).toEqual([
    'foo-bar-2/SKILL.md',
    'foo-bar-2/deep/x y.md',
    'foo-bar/SKILL.md',
    'foo-bar/_shared-2/docs/a b.png',
    'foo-bar/_shared-2/docs/guide.md',
    'foo-bar/_shared/own.md',
    'foo-bar/notes.md',
    'nested/SKILL.md',
  ])
  // "../a/notes.md" names the old folder "a", which is now foo-bar, so it is shortened; "notes.md"
  // has no ".." and still fits. Links in code, and those to something outside, hidden or absent,
  // stay as written.
  expect(await read('foo-bar/SKILL.md')).toBe(`---
# Kept
name: foo-bar
description: |
  One
  Two
---
[own](notes.md#top) [stays](notes.md) [web](https://a.test/) [other](../foo-bar-2/deep/x%20y.md)
![pic](_shared-2/docs/a%20b.png "Title") [again]: not a link
[guide]: _shared-2/docs/guide.md#one
\`[code](../other/notes.md)\`
\`\`\`
[code](../other/notes.md)
\`\`\`
[root](/etc/passwd) [up](../../../secret) [hidden](../../.env) [none](../../docs/none.md)
`)
  // One "\r\n" in the text is enough for the new front matter to use it too.
  expect(await read('nested/SKILL.md')).toBe('---\r\nname: nested\r\n---\r\nNo front matter\r\n')
})

// Only a-z and 0-9 count as letters of a name, so "é" ends a word: "Café Tool" gives "caf" and
// "tool". "!!!" leaves nothing, and the folder's name steps in.
test.each([
  ['Café Tool', 'caf-tool'],
  ['!!!', 'folder'],
  ['2048', '2048'],
  ['a'.repeat(70), 'a'.repeat(64)],
])('a Skill "%s" is named %s', async (name, expected) => {
  const files = { 'skills/folder/SKILL.md': `---\nname: "${name}"\n---\n` }
  const { skills, read } = await copied(files, ['skills/folder/SKILL.md'], 'A pack.')
  expect(Object.values(skills)).toEqual([expected])
  expect(await read(`${expected}/SKILL.md`)).toContain('description: A pack.')
})

// With no visible Skill, the hidden folders are searched. The name "a" is first found in
// ".claude", so the one in ".cursor" counts as a repetition, while the second in ".claude" becomes
// a-2. "b" is first found in ".cursor" and is kept.
test('a Skill that no parser reads is left out, and one that is there for each agent comes once', async () => {
  const { skills, notes } = await copied(
    {
      '.claude/skills/a/SKILL.md': '---\nname: a\n---\n',
      '.claude/skills/more/a/SKILL.md': '---\nname: a\n---\n',
      '.claude/skills/bad/SKILL.md': '---\ndescription: Use when: always\n---\n',
      '.cursor/skills/a/SKILL.md': '---\nname: a\n---\n',
      '.cursor/skills/b/SKILL.md': '---\nname: b\n---\n',
    },
    ['.'],
  )
  expect(Object.values(skills)).toEqual(['a', 'a-2', 'b'])
  // A colon and a space inside an unquoted value, as in "Use when: always", make the YAML invalid.
  expect(notes[0]).toBe("Left out, since their frontmatter isn't valid YAML: .claude/skills/bad/SKILL.md")
})

test.each([
  [['../x'], '../x is outside the package'],
  [['none'], 'none is not in the package'],
  [['docs/.hidden'], 'docs/.hidden is not in the package'],
  [['README.md'], 'README.md must be a folder or SKILL.md'],
  [['docs'], 'There are no Skills in Pack.'],
  [['linked/a'], 'linked/a is a link'],
  [['folder'], "There are no Skills in Pack, and links aren't followed: folder/linked."],
  [['bad'], "bad/SKILL.md has frontmatter that isn't valid YAML"],
])('%j is refused: %s', async (declared, message) => {
  const root = await repository({ 'README.md': '', 'docs/a.md': '', 'bad/SKILL.md': '---\na: [\n---\n' })
  await mkdir(join(root, 'folder'))
  // Both links lead back to the root, so a search that followed them would go round in circles.
  for (const path of ['linked', 'folder/linked']) await symlink(root, join(root, path))
  const output = join(await temporaryFolder(), 'out')
  await expect(copySkills(root, declared, output, { label: 'Pack' })).rejects.toThrow(message)
})

test('what Skills link to outside their folders is bounded', async () => {
  const skill = '[big](../../big.bin)\n'
  const root = await repository({ 'skills/a/SKILL.md': skill, 'skills/b/SKILL.md': skill, 'big.bin': '' })
  // Sets the size without writing the content; 501 MB is just above the limit for linked files.
  await truncate(join(root, 'big.bin'), 501 * 1024 * 1024)
  const output = join(await temporaryFolder(), 'out')
  await expect(copySkills(root, ['skills'], output, { label: 'Pack' })).rejects.toThrow('more than 500 MB')
})

test.each(['](', '[', '](<', '](a "', '](a (', '`', '[a]: ', '](a](b) "', '```\n', '](\\(', '](('])(
  'two megabytes of "%s" are read about once',
  (part) => {
    // repeat drops the fraction: a part of three characters comes 666,666 times.
    const text = part.repeat(2_000_000 / part.length)
    expect(linkDestinations(`${text}\n\n[a](b)`).length).toBeGreaterThanOrEqual(0) // quadratic reading runs out of time
  },
)

test('a repository of Skills becomes a plugin', async () => {
  const root = await repository({ 'skills/a/SKILL.md': 'Do it.\n', 'art/icon.svg': ICON })
  // Holds more than is used: the 7 among the skills is no path, the sixth prompt is over the limit
  // of five, and the icon's path takes a detour that the result must not show.
  const manifest = {
    name: 'Pack',
    description: 'A pack.',
    skills: ['skills', 7],
    interface: {
      displayName: 'The Pack',
      defaultPrompt: ['1', '2', '3', '4', '5', '6'],
      icon: { type: 'asset', path: './art/../art/icon.svg' },
      beta: true,
    },
  }
  const target = join(await temporaryFolder(), 'pack')
  const { entry, skills, notes } = await packageSkills({ root, manifest }, target, {
    id: 'acme/pack',
    categories: ['design'],
  })
  expect([skills, notes]).toEqual([{ 'skills/a/SKILL.md': 'skills/a/SKILL.md' }, []])
  expect(entry).toMatchObject({
    id: 'acme/pack',
    version: '0.0.0',
    manifest: { icon: './art/icon.svg', beta: true, examples: { length: 5 }, categories: ['design'] },
    strings: { en: { displayName: 'The Pack', description: 'A pack.', 'example.5': '5' } },
    skills: [{ name: 'a', description: 'A pack.' }],
  })

  await expect(packageSkills({ root, manifest }, join(root, 'in'), { id: 'acme/pack' })).rejects.toThrow(
    "The converted package can't be written inside the package it comes from",
  )
  // This is the only Skill, so an unreadable front matter leaves none and the copying fails.
  await writeFile(join(root, 'skills/a/SKILL.md'), '---\na: [\n---\n')
  const failed = join(await temporaryFolder(), 'pack')
  await expect(packageSkills({ root, manifest }, failed, { id: 'acme/pack' })).rejects.toThrow('valid YAML')
  // The target was already made when the copying failed, so its absence shows that it was removed
  // again.
  await expect(readdir(failed)).rejects.toThrow('ENOENT')
})
