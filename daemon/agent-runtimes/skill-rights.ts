import { parse, stringify } from 'yaml'
import { isRecord } from '#shared/core/record.ts'
import { FRONT_MATTER } from '#shared/skills/skill-files.ts'

/** With these fields a Skill's commands run unasked in Claude Code, even in a planning turn. */
const RIGHTS = ['allowed-tools', 'hooks']
/** A text without one of the names, or an escape that could write one, gives no rights. */
const MAY_GIVE_RIGHTS = /^\uFEFF?---[^]*(?:allowed-tools|hooks|\\)/

/** A Skill's text with the same instructions and no rights. Most texts come back unchanged. */
export function withoutRights(text: string): string {
  if (!MAY_GIVE_RIGHTS.test(text)) return text
  const marked = text.replace('\uFEFF', '')
  const [block = '', yaml = ''] = FRONT_MATTER.exec(marked) ?? []
  const fields = parsedFields(yaml)
  if (!fields) {
    // Claude Code reads more than valid YAML. Below other front matter, all of that is only text.
    const description = /^description:[ \t]*(.+)/m.exec(marked)?.[1] ?? ''
    return withFrontMatter({ description }, marked)
  }
  const harmless = Object.entries(fields).filter(([name]) => !RIGHTS.includes(name))
  if (harmless.length === Object.keys(fields).length) return text
  return withFrontMatter(Object.fromEntries(harmless), marked.slice(block.length))
}

function parsedFields(yaml: string): Record<string, unknown> | undefined {
  try {
    const fields: unknown = parse(yaml, { merge: true, logLevel: 'error' })
    return isRecord(fields) ? fields : undefined
  } catch {
    return undefined
  }
}

function withFrontMatter(fields: object, body: string): string {
  return `---\n${stringify(fields, { lineWidth: 0 })}---\n${body}`
}
