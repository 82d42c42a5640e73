import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { quoteCommandWord } from '#shared/mcp/quote-command.ts'

test.each([
  ['/home/me/bin/brivalto-mcp', '/home/me/bin/brivalto-mcp'],
  ['/Users/me/Application Support/mcp', '"/Users/me/Application Support/mcp"'],
  ['a "b"', '"a \\"b\\""'],
  ["it's", '"it\'s"'],
  ['/games/$HOME & `id`;(x)!1\\', "'/games/$HOME & `id`;(x)!1\\'"],
  ["/it's/$HOME", `'/it'\\''s/$HOME'`],
  ['a&b', '"a&b"'],
  ['~/x*', '"~/x*"'],
])('%s is pasted as %s, and a shell reads it back', (word, quoted) => {
  expect(quoteCommandWord(word)).toBe(quoted)
  expect(execFileSync('sh', ['-c', `printf %s ${quoted}`], { encoding: 'utf8' })).toBe(word)
})
