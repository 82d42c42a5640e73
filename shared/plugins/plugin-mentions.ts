import type { PluginMention } from '#shared/agent/turns.ts'

export interface PluginMentionRange {
  start: number
  /** Exclusive. */
  end: number
  mention: PluginMention
}

const MENTION_END = String.raw`(?=$|[\s.,!?;:)}\]，。！？；：、）】》」』”’…])`
/** Bounded, so that a long text with many link openings can't cause quadratic backtracking. */
const PLUGIN_MENTION_PATTERN = /\[(@[^\]]{0,500})\]\(plugin:\/\/([^@\s)]{1,500})@([^\s)]{1,500})\)/g

/** The text that stands for a mention in a prompt. */
export function pluginMentionToken({ displayName }: PluginMention): string {
  return `@${displayName.replace(/^@/, '')}`
}

export function hasPluginMentionToken(prompt: string, mention: PluginMention): boolean {
  return pluginMentionRanges(prompt, [mention]).length > 0
}

/** Every place where a mention stands. Longer tokens go first: "@Foo Bar" is never read as "@Foo". */
export function pluginMentionRanges(
  prompt: string,
  mentions: readonly PluginMention[],
): PluginMentionRange[] {
  const byLength = distinctMentions(mentions).toSorted(
    (a, b) => pluginMentionToken(b).length - pluginMentionToken(a).length,
  )
  if (byLength.length === 0) return []
  const byToken = new Map(byLength.map((mention) => [pluginMentionToken(mention), mention]))
  const pattern = new RegExp(
    `(?:${[...byToken.keys()].map((token) => RegExp.escape(token)).join('|')})${MENTION_END}`,
    'g',
  )
  return [...prompt.matchAll(pattern)].flatMap(({ 0: token, index }) => {
    const mention = byToken.get(token)
    return mention ? [{ start: index, end: index + token.length, mention }] : []
  })
}

/** The prompt cut at its mentions. */
export function splitPluginMentions(
  prompt: string,
  mentions: readonly PluginMention[],
): (string | PluginMention)[] {
  const pieces: (string | PluginMention)[] = []
  let position = 0
  for (const { start, end, mention } of pluginMentionRanges(prompt, mentions)) {
    if (start > position) pieces.push(prompt.slice(position, start))
    pieces.push(mention)
    position = end
  }
  if (position < prompt.length) pieces.push(prompt.slice(position))
  return pieces
}

/** The prompt as an agent gets it and the conversation keeps it: each mention a link that names the plugin. */
export function serializePluginMentions(prompt: string, mentions: readonly PluginMention[]): string {
  return splitPluginMentions(prompt, mentions)
    .map((piece) => (typeof piece === 'string' ? piece : mentionLink(piece)))
    .join('')
}

export function parsePluginMentions(prompt: string): { text: string; mentions: PluginMention[] } {
  const mentions: PluginMention[] = []
  const text = prompt.replace(
    PLUGIN_MENTION_PATTERN,
    (link, label: string, name: string, marketplaceId: string) => {
      try {
        mentions.push({
          name: decodeURIComponent(name),
          displayName: label.slice(1),
          marketplaceId: decodeURIComponent(marketplaceId),
        })
        return label
      } catch {
        return link // a malformed escape names nothing
      }
    },
  )
  return { text, mentions: distinctMentions(mentions) }
}

/** One mention per plugin, at the position of its first; the last label wins. */
export function distinctMentions(mentions: readonly PluginMention[]): PluginMention[] {
  return [
    ...new Map(mentions.map((mention) => [`${mention.marketplaceId}:${mention.name}`, mention])).values(),
  ]
}

function mentionLink(mention: PluginMention) {
  const { name, marketplaceId } = mention
  return `[${pluginMentionToken(mention)}](plugin://${encodeURIComponent(name)}@${encodeURIComponent(marketplaceId)})`
}
