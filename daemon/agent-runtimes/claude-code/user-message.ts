import { skillMentionRanges } from '#shared/skills/skill-mentions.ts'
import type { DriverContext, NativeTurnInput } from '../session/driver.ts'
import { skillInstruction, skillWithRights } from '../skills.ts'
import { SESSION_PLUGIN } from './command-line.ts'

const TYPED_COMMAND = /^\/(\S+)/

/** The Skills and commands that "/name" may run: it also gives them their rights, and none may have any. */
export async function harmlessCommands(
  input: NativeTurnInput,
  context: Pick<DriverContext, 'workspacePath' | 'env'>,
): Promise<string[]> {
  if (input.readOnly) return [] // a plugin of the person's own would have theirs in planning, too
  const typed = TYPED_COMMAND.exec(input.text)?.[1] ?? []
  const names = [typed, (input.projectSkills ?? []).map(({ name }) => name)].flat()
  const withRights = await Promise.all(names.map((name) => skillWithRights(context, name)))
  return names.filter((_, index) => !withRights[index])
}

/**
 * Claude Code runs a project's Skill only for a single "/name" at the start of the last block. So the Skill mentioned
 * last becomes that command, if it may, and the others are asked for by their files.
 */
export function userMessage(input: NativeTurnInput, staged: readonly string[], commands: readonly string[]) {
  const { images, skills = [], projectSkills = [] } = input
  const typed = TYPED_COMMAND.exec(input.text)?.[1]
  // After a blank it is only text.
  const text = typed === undefined || commands.includes(typed) ? input.text : ` ${input.text}`
  const runnable = projectSkills.map(({ name }) => name).filter((name) => commands.includes(name))
  const mention = skillMentionRanges(text, runnable).at(-1)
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
