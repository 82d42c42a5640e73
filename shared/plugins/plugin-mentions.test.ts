import { expect, test } from 'vitest'
import {
  hasPluginMentionToken,
  parsePluginMentions,
  pluginMentionRanges,
  serializePluginMentions,
} from './plugin-mentions.ts'

const foo = { name: 'foo', displayName: 'Foo', marketplaceId: 'acme' }
/**
 * The token drops this leading @ before it adds its own.
 */
const fooBar = { name: 'foo-bar', displayName: '@Foo Bar', marketplaceId: 'acme' }

test.each([
  { prompt: 'Use @Foo Bar.', found: ['@Foo Bar'] },
  { prompt: 'Use @Foo Barn', found: ['@Foo'] },
  { prompt: '(@Foo)，@Foo，', found: ['@Foo', '@Foo'] },
  { prompt: '@Foo- @Foo中 @Food', found: [] },
])('$prompt mentions $found', ({ prompt, found }) => {
  const ranges = pluginMentionRanges(prompt, [foo, fooBar])
  expect(ranges.map(({ start, end }) => prompt.slice(start, end))).toEqual(found)
})

test('a prompt survives being sent and read back', () => {
  const sent = serializePluginMentions('Draw with @Foo Bar and @Foo!', [foo, fooBar])
  expect(sent).toBe('Draw with [@Foo Bar](plugin://foo-bar@acme) and [@Foo](plugin://foo@acme)!')
  expect(parsePluginMentions(sent)).toEqual({
    text: 'Draw with @Foo Bar and @Foo!',
    mentions: [{ ...fooBar, displayName: 'Foo Bar' }, foo],
  })
  // %E0 is an incomplete UTF-8 sequence, so decoding throws and the link stays text.
  expect(parsePluginMentions('[@Bad](plugin://%E0@acme)')).toEqual({
    text: '[@Bad](plugin://%E0@acme)',
    mentions: [],
  })
  expect(hasPluginMentionToken('@Foox', foo)).toBe(false)
})
