const SKILL_COMMAND = /^\$([a-z\d][\w.-]*)(?:\s+([^]*))?$/i

/** A prompt that begins with a skill: "$name what to do". */
export function parseSkillCommand(text: string): { name: string; prompt: string } | undefined {
  const match = SKILL_COMMAND.exec(text)
  return match ? { name: match[1]!, prompt: match[2] ?? '' } : undefined
}

export function skillCommandText(name: string | undefined, prompt: string): string {
  return name ? [`$${name}`, prompt].filter(Boolean).join(' ') : prompt
}
