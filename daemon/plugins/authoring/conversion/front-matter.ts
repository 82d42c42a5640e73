import { Document, isMap, parseDocument } from 'yaml'
import { FRONT_MATTER } from '#shared/skills/skill-files.ts'

/** Sets values in a `SKILL.md`'s front matter, which keeps its other keys, comments and quoting. */
export function withFrontMatter(text: string, values: Record<string, string>): string {
  const lineEnd = text.includes('\r\n') ? '\r\n' : '\n'
  const [block = '', yaml = ''] = FRONT_MATTER.exec(text) ?? []
  const parsed = parseDocument(yaml.replaceAll('\r\n', '\n'))
  const document = isMap(parsed.contents) ? parsed : new Document({})
  for (const [key, value] of Object.entries(values)) document.set(key, value)
  const lines = document.toString({ lineWidth: 0 }).replace(/\n$/, '').split('\n')
  return ['---', ...lines, '---', text.slice(block.length)].join(lineEnd)
}
