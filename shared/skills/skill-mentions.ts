export interface SkillMentionRange {
  start: number
  /** Exclusive. */
  end: number
  name: string
}

/**
 * "$name" at the beginning or after a blank, up to the first place where a word can end. `[^!-~]` is a blank or what isn't
 * ASCII, such as "，" or the Chinese word that follows without a blank.
 */
const MENTION = /(?<=^|\s)\$([a-z\d][\w.-]*?)(?=$|[^!-~]|[,!?;:)\]}]|\.(?:$|[^!-~]))/gi

/** Where a text names Skills that there are; any other "$name" is just text. */
export function skillMentionRanges(text: string, available: readonly string[]): SkillMentionRange[] {
  return [...text.matchAll(MENTION)]
    .map(({ index, 0: { length }, 1: name = '' }) => ({ start: index, end: index + length, name }))
    .filter(({ name }) => available.includes(name))
}

/** The Skills that a text names, each once. */
export function invokedSkills(text: string, available: readonly string[]): string[] {
  return [...new Set(skillMentionRanges(text, available).map(({ name }) => name))]
}
