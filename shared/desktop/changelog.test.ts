import { expect, test } from 'vitest'
import { isReleaseVersion, parseChangelog } from './changelog.ts'

const REPOSITORY = 'https://code.test/app'
const HEAD = '## [1.0.0] - 2026-01-31\n'
const LINK = `[#7](${REPOSITORY}/pull/7)`
const NO_AUTHOR =
  'Changelog section for 1.0.0 links PR #7 without its author. Add "by @login" after the link.'

test('sections become releases, whatever the line ends', () => {
  const notes = `### Added\n\n- ${LINK}\n  by @anna-b\n- \`<!-- ${LINK}\`\n\n\`\`\`\`md\n\`\`\`\n## ${LINK}\n\`\`\`\``
  const file = `# Changes\n\n${HEAD}\n${notes}\n\n## [0.0.0-beta.5.14] - 2025-12-01\nFirst.\n`
  const releases = [
    { version: '1.0.0', date: '2026-01-31', notes },
    { version: '0.0.0-beta.5.14', date: '2025-12-01', notes: 'First.' },
  ]
  expect(parseChangelog(file, REPOSITORY)).toEqual(releases)
  expect(parseChangelog(file.replaceAll('\n', '\r\n'), REPOSITORY)).toEqual(releases)
  expect(['1.0.0+build.7', '01.2.3', '1.2', '1.2.3-01'].map(isReleaseVersion)).toEqual([
    true,
    false,
    false,
    false,
  ])
})

test.each([
  [
    '## 1.0.0 - 2026-01-31',
    'Invalid changelog heading: ## 1.0.0 - 2026-01-31. Use ## [version] - YYYY-MM-DD.',
  ],
  ['## [1.0] - 2026-01-31', 'Invalid changelog version: 1.0.'],
  ['## [1.0.0]', 'Release 1.0.0 needs a valid YYYY-MM-DD date.'],
  ['## [1.0.0] - 2026-02-30', 'Release 1.0.0 needs a valid YYYY-MM-DD date.'],
  ['## [1.0.0] - 2026-13-01', 'Release 1.0.0 needs a valid YYYY-MM-DD date.'],
  [`${HEAD}A\n${HEAD}B`, 'Duplicate changelog section for 1.0.0.'],
  [`${HEAD}~~~\n\`\`\``, 'Unclosed code fence in CHANGELOG.md.'],
  [`${HEAD}### Added\n<!-- soon\n-->\n[a]: https://a.test`, 'Changelog section for 1.0.0 is empty.'],
  [HEAD + LINK, NO_AUTHOR],
  [`${HEAD}${LINK} by @anna-`, NO_AUTHOR],
  [`${HEAD}${LINK} by @an_na`, NO_AUTHOR],
])('%j is refused', (file, message) => {
  expect(() => parseChangelog(file, REPOSITORY)).toThrow(message)
})
