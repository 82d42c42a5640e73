import { expect, test } from 'vitest'
import { visibleRequest } from './visible-request.ts'

test.each([
  ['echo "a\tb" 👩‍💻 ❤️\r\n\n\nדגים', 'echo "a\tb" 👩‍💻 ❤️\n\n\nדגים'],
  ['ls \u202Emoc\u202C\u200B\u001B[8m', 'ls ⟨U+202E⟩moc⟨U+202C⟩⟨U+200B⟩⟨U+001B⟩[8m'],
  [`ls\n${' \n'.repeat(300)}rm -r .`, 'ls\n⟨300 empty lines⟩\nrm -r .'],
  ['ls\u2028\r\u{E0041}\u3164', 'ls⟨U+2028⟩⟨U+000D⟩⟨U+E0041⟩⟨U+3164⟩'],
])('%j is shown as %j', (text, shown) => {
  const paths = [{ path: text, access: 'read' as const }]
  expect(visibleRequest({ kind: 'command', tool: 'bash', command: text, paths })).toEqual({
    kind: 'command',
    tool: 'bash',
    command: shown,
    paths: [{ path: shown, access: 'read' }],
  })
})
