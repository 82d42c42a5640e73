export interface ChangelogRelease {
  version: string
  /** "YYYY-MM-DD". */
  date: string
  /** Markdown. */
  notes: string
}

interface Section {
  version: string
  date: string
  lines: string[]
  /** The lines outside code blocks. */
  prose: string[]
}

const NUMBER = '(?:0|[1-9]\\d*)'
const PRE_RELEASE = `(?:${NUMBER}|\\d*[a-z-][a-z\\d-]*)`
const VERSION = new RegExp(
  `^${NUMBER}(?:\\.${NUMBER}){2}(?:-${PRE_RELEASE}(?:\\.${PRE_RELEASE})*)?(?:\\+[a-z\\d-]+(?:\\.[a-z\\d-]+)*)?$`,
  'i',
)
const HEADING = /^## \[([^\]]*)\](?: - (\d{4}-\d{2}-\d{2}))?$/
const FENCE = /^ {0,3}(`{3,}|~{3,})(.*)$/
const COMMENT = /<!--[^]*?-->/g
/** One pass, so that a comment's opening inside a code span starts no comment. */
const ESCAPE_COMMENT_OR_CODE = /\\[^]|<!--[^]*?-->|(?<!`)(`+)(?!`)[^]*?(?<!`)\1(?!`)/g
const AUTHOR = /^\s+by @[A-Za-z\d](?:[A-Za-z\d]|-(?=[A-Za-z\d])){0,38}(?![\w-])/

/**
 * The releases of "CHANGELOG.md", in the file's order; throws at the first broken rule. With the address of the source
 * `repository`, every link to one of its pull requests must name its author.
 */
export function parseChangelog(markdown: string, repository?: string): ChangelogRelease[] {
  return readSections(markdown).map(({ version, date, lines, prose }) => {
    const notes = lines.join('\n').trim()
    const said = notes.replace(COMMENT, '').replace(/^(?:#{1,6} |\[[^\]\n]*\]:).*$/gm, '')
    if (!said.trim()) throw new Error(`Changelog section for ${version} is empty.`)
    if (repository) checkAuthors(version, prose.join('\n'), `${repository.replace(/\/$/, '')}/pull/`)
    return { version, date, notes }
  })
}

/** Semantic Versioning 2.0.0. */
export function isReleaseVersion(value: unknown): value is string {
  return typeof value === 'string' && VERSION.test(value)
}

function readSections(markdown: string) {
  const sections: Section[] = []
  let openFence: string | undefined
  for (const line of markdown.split(/\r\n?|\n/)) {
    const section = sections.at(-1)
    const [, fence, rest] = FENCE.exec(line) ?? []
    if (openFence || fence) {
      section?.lines.push(line)
      if (!openFence) openFence = fence
      else if (fence?.startsWith(openFence) && !rest?.trim()) openFence = undefined
    } else if (line.startsWith('## ')) {
      sections.push(beginSection(line, sections))
    } else {
      section?.lines.push(line)
      section?.prose.push(line)
    }
  }
  if (openFence) throw new Error('Unclosed code fence in CHANGELOG.md.')
  return sections
}

function beginSection(heading: string, earlier: Section[]): Section {
  const [, version, date] = HEADING.exec(heading) ?? []
  if (version === undefined)
    throw new Error(`Invalid changelog heading: ${heading}. Use ## [version] - YYYY-MM-DD.`)
  if (!VERSION.test(version)) throw new Error(`Invalid changelog version: ${version}.`)
  if (!date || !new Date(`${date}T00:00:00Z`).toJSON()?.startsWith(date))
    throw new Error(`Release ${version} needs a valid YYYY-MM-DD date.`)
  if (earlier.some((section) => section.version === version))
    throw new Error(`Duplicate changelog section for ${version}.`)
  return { version, date, lines: [], prose: [] }
}

function checkAuthors(version: string, prose: string, pullRequests: string) {
  const text = prose.replace(ESCAPE_COMMENT_OR_CODE, (found) => {
    if (found.startsWith('\\')) return found
    return found.startsWith('`') ? '\0' : ''
  })
  for (const link of text.matchAll(/\[[^\]\n]*\]\(([^()\s]*\/)(\d+)\)/g)) {
    if (link[1] !== pullRequests || AUTHOR.test(text.slice(link.index + link[0].length))) continue
    throw new Error(
      `Changelog section for ${version} links PR #${link[2]} without its author. Add "by @login" after the link.`,
    )
  }
}
