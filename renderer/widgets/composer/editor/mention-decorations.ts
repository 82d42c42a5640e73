import type { PluginMention } from '#shared/agent/turns.ts'
import { pluginMentionRanges } from '#shared/plugins/plugin-mentions.ts'
import { skillMentionRanges } from '#shared/skills/skill-mentions.ts'

/** What one chip stands for. The token is the text in its place. */
export type MentionValue =
  | { kind: 'plugin'; token: string; mention: PluginMention }
  | { kind: 'skill'; token: string; name: string }

export interface MentionDecoration {
  start: number
  /** Exclusive. */
  end: number
  mention: MentionValue
}

/** The ranges of a text that are shown as chips, sorted and not overlapping. */
export function mentionDecorations(
  text: string,
  mentions: readonly PluginMention[],
  skills: readonly string[],
): MentionDecoration[] {
  const plugins = pluginMentionRanges(text, mentions).map(({ start, end, mention }): MentionDecoration => {
    return { start, end, mention: { kind: 'plugin', token: text.slice(start, end), mention } }
  })
  const named = skillMentionRanges(text, skills).map(({ start, end, name }): MentionDecoration => {
    return { start, end, mention: { kind: 'skill', token: text.slice(start, end), name } }
  })
  let taken = 0
  return [...plugins, ...named]
    .toSorted((one, other) => one.start - other.start)
    .filter(({ start, end }) => {
      // A plugin's name may hold a "$name" of its own.
      if (start < taken) return false
      taken = end
      return true
    })
}

/** Lists with the same key look the same. */
export function decorationKey(decorations: readonly Pick<MentionDecoration, 'start' | 'mention'>[]): string {
  return decorations.map(({ start, mention }) => [start, mention.kind, mention.token].join(':')).join('|')
}
