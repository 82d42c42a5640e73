/*
 * Collects the `description:` line of each bundled SKILL.md and the descriptions in the example
 * catalog, then passes them through `inOwnLanguage` in both languages. English must leave them
 * untouched; after the switch to zh-CN each must begin with a Han character.
 */
import { afterEach, expect, test } from 'vitest'
import { inOwnLanguage } from './bundled-descriptions.ts'
import { setLanguageLive } from './language.ts'

const skills = import.meta.glob<string>(
  ['../../resources/skills/*/*/SKILL.md', '../../daemon/plugins/authoring/skill/SKILL.md'],
  { eager: true, query: '?raw', import: 'default' },
)
const [catalog] = Object.values(
  import.meta.glob<{ examples: { description: string }[] }>('../../resources/examples/catalog.json', {
    eager: true,
    import: 'default',
  }),
)

afterEach(() => void setLanguageLive('en'))

test('every Skill and example that comes with the application is described in Chinese', () => {
  const described = [
    ...Object.values(skills).map((text) => ({ description: /^description: (.*)/m.exec(text)![1]! })),
    ...catalog!.examples,
  ]
  // Without this a glob that matches no Skills could go unnoticed.
  expect(described.length).toBeGreaterThan(3)
  expect(described.map(inOwnLanguage)).toEqual(described)
  setLanguageLive('zh-CN')
  for (const { description } of described.map(inOwnLanguage)) expect(description).toMatch(/^\p{Script=Han}/u)
})
