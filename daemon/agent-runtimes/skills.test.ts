import { execFileSync } from 'node:child_process'
import { mkdir, readdir, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folderWith } from '../../tests/support/temporary-folder.ts'
import { withoutRights } from './skill-rights.ts'
import { loadProjectSkills, stageSkills } from './skills.ts'

const skill = (fields: string) => `---\n${fields}\n---\nBody`

test('staging takes the first real Skill of a name, without links and what is meant for people', async () => {
  const root = await folderWith({
    secret: 'key',
    'a/art/notes.md': '',
    'b/art/SKILL.md': '',
    'b/art/cover.png': '',
    'b/art/preview/a.png': '',
    'b/art/assets/preview/cover.png': '',
    'c/art/SKILL.md': '',
    'c/art/late.md': '',
  })
  await symlink(join(root, 'secret'), join(root, 'a/art/SKILL.md'))
  await symlink(join(root, 'secret'), join(root, 'b/art/link'))
  const folders = ['a', 'b', 'c'].map((name) => join(root, name, 'art'))
  expect(await stageSkills(folders, join(root, 'staged'))).toEqual(['art'])
  expect((await readdir(join(root, 'staged/art'), { recursive: true })).toSorted()).toEqual([
    'SKILL.md',
    'assets',
    'assets/preview',
    'assets/preview/cover.png',
  ])
})

test.each([
  { text: '---\ndescription: &a "x"\n---\nUse React hooks.\\' },
  { text: 'allowed-tools: Bash' },
  { text: '\uFEFF---\nname: art\nhooks: {}\n---\r\nBody\r\n', harmless: '---\nname: art\n---\nBody\r\n' },
  { text: '---\na: 1\n<<: {"allowed\\x2dtools": x}\n---\n', harmless: '---\na: 1\n---\n' },
  {
    text: '---\ndescription: Note: draws\nallowed-tools: Bash\n---\nBody',
    harmless:
      '---\ndescription: "Note: draws"\n---\n---\ndescription: Note: draws\nallowed-tools: Bash\n---\nBody',
  },
])('the rights are taken from $text', ({ text, harmless = text }) => {
  expect(withoutRights(text)).toBe(harmless)
})

test("each agent gets the project's Skills as it names them; pipes, huge files and circles are passed over", async () => {
  const root = await folderWith({
    '.claude/skills/my-skill/SKILL.md': skill('name: Other\ndescription: Draws.'),
    '.claude/skills/hidden/SKILL.md': skill('user-invocable: false'),
    '.claude/skills/broken/SKILL.md': skill('name: [a'),
    '.claude/skills/huge/SKILL.md': 'x'.repeat(2 ** 21),
    '.claude/commands/ship.md': '\nShips the game.\nMore.',
    '.agents/skills/art/SKILL.md': skill('description: First.'),
    '.codex/skills/art/SKILL.md': skill('description: Second.'),
    '.codex/skills/-dash/SKILL.md': '',
    '.opencode/skills/README.md': 'Hello',
    '.opencode/skills/1/2/3/4/5/six/SKILL.md': '',
    '.opencode/skills/1/2/3/4/5/6/seven/SKILL.md': '',
    '.opencode/skills/node_modules/package/SKILL.md': '',
  })
  await mkdir(join(root, '.claude/skills/pipe'))
  execFileSync('mkfifo', [join(root, '.claude/skills/pipe/SKILL.md')])
  for (let link = 0; link < 20; link++) await symlink('.', join(root, `.opencode/skills/circle${link}`))
  const listed = async (runtime: string) =>
    (await loadProjectSkills(runtime, root)).map(({ name, displayName, description }) =>
      [name, displayName, description].filter(Boolean).join(': '),
    )

  expect(await listed('claude-code-cli')).toEqual(['Other: Draws.', 'ship: Ships the game.'])
  expect(await listed('codex-cli')).toEqual(['art: First.'])
  expect(await listed('opencode-cli')).toEqual(['six', 'README', 'my-skill: Other: Draws.', 'art: First.'])
})
