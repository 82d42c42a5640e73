import { expect, test } from 'vitest'
import { parseSkillMetadata } from './skill-metadata.ts'

test.each([
  [
    '--- \r\nname: art\r\ndescription: " Draws. "\r\n---\t\r\nBody\n---\n',
    { name: 'art', description: 'Draws.' },
  ],
  ['---\nname: 1\ndescription: a --- b\n---', { description: 'a --- b' }],
  ['\n---\nname: art\n---\n', {}],
  ['---\n---\nname: art\n---\n', {}],
  ['---\n- name\n---\n', {}],
  [
    '---\nmetadata:\n  brivalto-project-types: web-game Web-Game  godot-game web-game\n---\n',
    { projectTypes: ['web-game', 'godot-game'] },
  ],
  ['---\nmetadata:\n  brivalto-project-types: [web-game]\n---\n', {}],
])('%j', (text, metadata) => expect(parseSkillMetadata(text)).toStrictEqual(metadata))

test.each(['name: [', 'name: &a art\ndescription: *a'])('refuses %j', (block) => {
  expect(() => parseSkillMetadata(`---\n${block}\n---\n`)).toThrow()
})
