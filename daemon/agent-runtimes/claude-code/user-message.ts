import { skillMentionRanges } from '#shared/skills/skill-mentions.ts'
import type { NativeTurnInput } from '../session/driver.ts'
import { skillInstruction } from '../skills.ts'
import { SESSION_PLUGIN } from './command-line.ts'

/**
 * Claude Code runs a project's Skill only for a single "/name" at the start of the last block. So the Skill mentioned
 * last becomes that command, and the others are asked for by their files.
 */
export function userMessage(input: NativeTurnInput, staged: readonly string[]) {
  const { text, images, skills = [], projectSkills = [] } = input
  const projectSkillNames = projectSkills.map(({ name }) => name)
  const mention = skillMentionRanges(text, projectSkillNames).at(-1)
  const names = skills.map((name) => (staged.includes(name) ? `${SESSION_PLUGIN}:${name}` : name))
  const files = projectSkills.filter(({ name }) => name !== mention?.name).map(({ file }) => file)
  const requests = joinPresent('\n', [
    names.length > 0 && skillInstruction(names),
    files.length > 0 && `Read and follow these Skill files: ${files.join(', ')}.`,
  ])
  const leading = joinPresent('\n\n', [requests, mention ? text.slice(0, mention.start).trimEnd() : text])

  const content = [
    ...(leading || !mention ? [{ type: 'text', text: leading }] : []),
    ...images.map(({ mimeType, data }) => ({
      type: 'image',
      source: { type: 'base64', media_type: mimeType, data },
    })),
    ...(mention ? [{ type: 'text', text: command(mention.name, text.slice(mention.end)) }] : []),
  ]
  return { type: 'user', message: { role: 'user', content }, parent_tool_use_id: null, session_id: '' }
}

function command(name: string, afterMention: string): string {
  return joinPresent(' ', [`/${name}`, afterMention.replace(/^[.,!?;:)\]}，。！？；：）]+/, '').trim()])
}

function joinPresent(separator: string, texts: (string | false)[]): string {
  return texts.filter(Boolean).join(separator)
}
