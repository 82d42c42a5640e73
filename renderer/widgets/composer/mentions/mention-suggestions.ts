import type { PluginMention } from '#shared/agent/turns.ts'
import type {
  ComposerCapabilities,
  ComposerPlugin,
  ComposerSkill,
} from '#shared/plugins/composer-capabilities.ts'
import { hasPluginMentionToken, pluginMentionToken } from '#shared/plugins/plugin-mentions.ts'
import { isEnginePlugin, isMentionablePlugin } from './capabilities.ts'
import { humanizeId } from './humanize-id.ts'
import type { MentionTrigger } from './mention-trigger.ts'

export type MentionSuggestion =
  | { type: 'plugin'; value: ComposerPlugin }
  | { type: 'skill'; value: ComposerSkill }

/** After "@" plugins, engines first, then skills; after the other signs skills alone. */
export function mentionSuggestions(
  { plugins, skills }: ComposerCapabilities,
  { trigger, query }: Pick<MentionTrigger, 'trigger' | 'query'>,
): MentionSuggestion[] {
  const matches = (...texts: string[]) => texts.join(' ').toLowerCase().includes(query)
  const offered = plugins
    .filter(isMentionablePlugin)
    .filter(({ displayName, id, description }) => matches(displayName, id, description))
  const enginesFirst = [
    ...offered.filter(isEnginePlugin),
    ...offered.filter((plugin) => !isEnginePlugin(plugin)),
  ]
  return [
    ...(trigger === '@' ? enginesFirst : []).map((value) => ({ type: 'plugin' as const, value })),
    ...skills
      .filter((skill) =>
        matches(skill.name, skillDisplayName(skill), skill.pluginDisplayName ?? '', skill.description),
      )
      .map((value) => ({ type: 'skill' as const, value })),
  ]
}

/** Whether its name begins with the query, not only its description has it. */
export function isNamedLike({ type, value }: MentionSuggestion, query: string): boolean {
  const shown = type === 'plugin' ? value.displayName : skillDisplayName(value)
  return [value.name, shown].some((name) => name.toLowerCase().startsWith(query))
}

export function skillDisplayName({ displayName, name }: Pick<ComposerSkill, 'displayName' | 'name'>): string {
  return displayName ?? humanizeId(name)
}

interface Insertion {
  value: string
  cursor: number
  /** Goes into the prompt's mentions, in place of one of the same plugin. */
  plugin?: PluginMention
}

/**
 * Inserts a chosen plugin or skill where its trigger character was typed. `plugins` lists all of them, to pick a unique
 * name.
 */
export function insertMention(
  text: string,
  { start, end }: Pick<MentionTrigger, 'start' | 'end'>,
  suggestion: MentionSuggestion,
  plugins: readonly ComposerPlugin[],
): Insertion {
  const plugin = suggestion.type === 'plugin' ? pluginMention(suggestion.value, plugins) : undefined
  const token = plugin ? pluginMentionToken(plugin) : `$${suggestion.value.name}`
  const after = text.slice(end)
  const blank = /\S$/.test(text.slice(0, start)) ? ' ' : '' // a skill is only named after one
  const before = `${text.slice(0, start)}${blank}${token} `
  return { value: before + (after.startsWith(' ') ? after.slice(1) : after), cursor: before.length, plugin }
}

export function isSamePlugin(one: PluginMention, other: PluginMention): boolean {
  return one.name === other.name && one.marketplaceId === other.marketplaceId
}

/** The mentions that a text still holds. */
export function presentMentions(text: string, mentions: readonly PluginMention[]): PluginMention[] {
  return mentions.filter((mention) => hasPluginMentionToken(text, mention))
}

/** A text that begins by naming a plugin. */
export function pluginMentionText(mention: PluginMention | undefined, text: string): string {
  return mention ? [pluginMentionToken(mention), text].filter(Boolean).join(' ') : text
}

function pluginMention(plugin: ComposerPlugin, plugins: readonly ComposerPlugin[]): PluginMention {
  const { name, marketplaceId } = plugin
  return { name, marketplaceId, displayName: distinctName(plugin, plugins) }
}

/** The service takes these three forms of a name and no other. */
function distinctName(plugin: ComposerPlugin, plugins: readonly ComposerPlugin[]) {
  const base = plainName(plugin)
  const others = plugins.filter(({ id }) => id !== plugin.id)
  const taken = others.map(plainName)
  if (!taken.includes(base)) return base

  const withPublisher = `${base} (${plugin.marketplaceId})`
  const isAmbiguous =
    taken.includes(withPublisher) ||
    others.some((other) => other.marketplaceId === plugin.marketplaceId && plainName(other) === base)
  return isAmbiguous ? `${base} (${plugin.id})` : withPublisher
}

function plainName({ displayName }: Pick<ComposerPlugin, 'displayName'>) {
  return displayName.replace(/^@/, '')
}
