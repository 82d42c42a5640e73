import { DOMParser } from '@xmldom/xmldom'
import { expect, test } from 'vitest'
import { countSvgRepeats } from './svg-repeats.ts'

/** Each level draws the one before it ten times. */
const nested = (level: (number: number, content: string) => string, repeat: (number: number) => string) =>
  [1, 2, 3, 4].map((number) => level(number, repeat(number - 1).repeat(10))).join('')

test.each([
  { what: 'plain shapes', content: '<path/>'.repeat(20), least: 0, most: 0 },
  {
    what: 'a shape used a few times',
    content: '<g id="a"><path/></g>' + '<use href="#a"/>'.repeat(5),
    least: 10,
    most: 10,
  },
  { what: 'what uses itself', content: '<g id="a"><use href="#a"/></g>', least: 0, most: 0 },
  {
    what: 'many shapes in one gradient',
    content: `<linearGradient id="a"><stop/></linearGradient><g fill="url(#a)">${'<path/>'.repeat(50)}</g>`,
    least: 0,
    most: 0,
  },
  {
    what: 'nested uses',
    content: nested(
      (id, content) => `<g id="p${id}">${content}</g>`,
      (id) => `<use xlink:href="#p${id}"/>`,
    ),
    least: 1000,
  },
  {
    what: 'nested uses behind other names for the same ids',
    content: `${nested(
      (id, content) => `<g id="p${id}%">${content}</g>`,
      (id) => `<use link:href="#%70${id}%"/>`,
    )}<g id="p1%"/><g id="p2%"/>`,
    least: 1000,
  },
  {
    what: 'nested masks',
    content: nested(
      (id, content) => `<mask id="p${id}">${content}</mask>`,
      (id) => `<path style="mask: url('#p${id}')"/>`,
    ),
    least: 1000,
  },
  {
    what: 'nested patterns, inherited',
    content: nested(
      (id, content) => `<pattern id="p${id}"><g fill="url(#p${id - 1})">${content}</g></pattern>`,
      () => '<path/>',
    ),
    least: 1000,
  },
  {
    what: 'markers at many points',
    content: nested(
      (id) =>
        `<marker id="p${id}"><path d="M0 0${' 1 1'.repeat(10)}" marker-mid="url(#p${id - 1})"/></marker>`,
      () => '',
    ),
    least: 1000,
  },
])('$what are counted with what they repeat', ({ content, least, most = Infinity }) => {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" xmlns:link="http://www.w3.org/1999/xlink">${content}</svg>`
  const repeats = countSvgRepeats(new DOMParser().parseFromString(svg, 'text/xml').documentElement!)
  expect(repeats).toBeGreaterThanOrEqual(least)
  expect(repeats).toBeLessThanOrEqual(most)
})
