import { expect, test } from 'vitest'
import { browserAddress } from './browser.ts'

test.each([
  ['  ', ''],
  ['LOCALHOST:5173', 'http://localhost:5173/'],
  ['[::1]/a', 'http://[::1]/a'],
  ['192.168.1.2:8080', 'https://192.168.1.2:8080/'],
  [' Example.com/a?b ', 'https://example.com/a?b'],
  ['HTTP://example.com/a b', 'http://example.com/a%20b'],
  ['a b&c', 'https://www.baidu.com/s?wd=a%20b%26c'],
])('"%s" opens "%s"', (typed, address) => {
  expect(browserAddress(typed, 'baidu')).toBe(address)
})

test.each(['sprites', 'a.b', '300.1.1.1', 'https://me:secret@example.com', 'file:///a', 'localhost.x:a'])(
  '"%s" is searched for',
  (typed) => {
    expect(browserAddress(typed, 'bing')).toBe(`https://www.bing.com/search?q=${encodeURIComponent(typed)}`)
  },
)
