import { readFile } from 'node:fs/promises'
import { invokedSkills } from '#shared/skills/skill-mentions.ts'

interface LoadedSkill {
  name: string
  filePath: string
  baseDir: string
}

/**
 * The message with the text of every Skill that it names in front, written as the agent framework does it:
 * the framework itself expands only one Skill at the very start of a message.
 */
export async function skillBlocksPrompt(prompt: string, skills: readonly LoadedSkill[]): Promise<string> {
  const names = invokedSkills(
    prompt,
    skills.map(({ name }) => name),
  )
  const named = names.flatMap((name) => skills.find((skill) => skill.name === name) ?? [])
  const blocks = (await Promise.all(named.map(skillBlock))).filter((block) => block !== undefined)
  return [...blocks, prompt].join('\n\n')
}

async function skillBlock({ name, filePath, baseDir }: LoadedSkill): Promise<string | undefined> {
  const text = await readFile(filePath, 'utf8').catch(() => undefined)
  if (text === undefined) return undefined // the Skill was removed meanwhile; the message goes without it
  const { stripFrontmatter } = await import('@earendil-works/pi-coding-agent')
  const body = stripFrontmatter(text).trim()
  return `<skill name="${name}" location="${filePath}">\nReferences are relative to ${baseDir}.\n\n${body}\n</skill>`
}

const SKILL_BLOCK = /^<skill name="([^"]+)" location="[^"]+">\n[\s\S]*?\n<\/skill>(?:\n\n([\s\S]+))?$/

/** What the person wrote below the Skill blocks; a Skill that the text itself doesn't name comes back as "$name". */
export function withoutSkillBlocks(value: string): string {
  const names: string[] = []
  let rest = value
  for (let block = SKILL_BLOCK.exec(rest); block; block = SKILL_BLOCK.exec(rest)) {
    names.push(block[1]!)
    rest = block[2]?.trim() ?? ''
  }
  if (names.length === 0) return value
  const unnamed = names.filter((name) => invokedSkills(rest, [name]).length === 0)
  return [...unnamed.map((name) => `$${name}`), rest].filter(Boolean).join(' ')
}
