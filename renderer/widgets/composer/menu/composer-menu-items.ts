import type { ComposerCapabilities } from '#shared/plugins/composer-capabilities.ts'
import type { PluginCommandView } from '#shared/plugins/plugin-views.ts'
import { t } from '../../../i18n/translate.ts'
import { isEnginePlugin } from '../mentions/capabilities.ts'
import {
  isNamedLike,
  mentionSuggestions,
  skillDisplayName,
  type MentionSuggestion,
} from '../mentions/mention-suggestions.ts'
import type { MentionTrigger } from '../mentions/mention-trigger.ts'
import './texts.ts'

export type CommandAction = 'plan' | 'compact' | 'later' | 'publish'

interface ItemText {
  id: string
  section: 'Commands' | 'Project' | 'Engines' | 'Tools' | 'Skills'
  label: string
  description?: string
  source?: string
}

export type ComposerMenuItem = ItemText &
  (
    | { kind: 'command'; command: string; action: CommandAction }
    | { kind: 'plugin-command'; command: string; pluginCommand: PluginCommandView }
    | { kind: 'mention'; suggestion: MentionSuggestion }
  )

/** What a composer can do at the moment. */
interface OfferedCommands {
  planning: boolean
  canTogglePlanning: boolean
  canCompact: boolean
  canSendLater: boolean
  canPublish: boolean
  /** How full the conversation is, of 100. */
  contextPercent?: number
  pluginCommands: readonly PluginCommandView[]
}

/** The commands, plugins and skills that go with what is being typed. */
export function composerMenuItems(
  { trigger, query }: Pick<MentionTrigger, 'trigger' | 'query'>,
  { plugins, skills }: ComposerCapabilities,
  offered: OfferedCommands,
): ComposerMenuItem[] {
  const commands = trigger === '/' ? commandItems(offered) : []
  const available = { plugins, skills: offered.planning ? [] : skills }
  const suggestions = mentionSuggestions(available, { trigger, query }).map(mentionItem)
  const projectFirst = split(suggestions, ({ section }) => section === 'Project')
  // Enter takes the first: for "pdf" that isn't one whose description alone has the word.
  const bestFirst = split(projectFirst, ({ suggestion }) => isNamedLike(suggestion, query))
  return [
    ...commands.filter(({ command }) => matchesCommand(command, query)),
    ...[...Map.groupBy(bestFirst, ({ section }) => section).values()].flat(),
  ]
}

/** Those that pass, then the others. */
function split<Item>(items: readonly Item[], passes: (item: Item) => boolean): Item[] {
  return [...items.filter(passes), ...items.filter((item) => !passes(item))]
}

export function pluginCommandWord({ id, slash }: PluginCommandView): string {
  return slash || id.slice(id.indexOf(':') + 1)
}

/** "/compact" stays listed while its argument is typed. */
function matchesCommand(command: string, query: string) {
  return command.startsWith(query) || (command === 'compact' && query.startsWith('compact '))
}

function commandItems(offered: OfferedCommands) {
  const { planning, contextPercent } = offered
  const command = (action: CommandAction, label: string, description: string) =>
    ({
      kind: 'command',
      id: action,
      section: 'Commands',
      command: action,
      action,
      label,
      description,
    }) as const
  const full = contextPercent === undefined ? '' : t('planMode.full', { percent: contextPercent })
  return [
    offered.canTogglePlanning &&
      command('plan', t('planMode.mode'), t(planning ? 'planMode.turnOff' : 'planMode.turnOn')),
    offered.canCompact && command('compact', t('planMode.compact'), t('planMode.compactHint') + full),
    offered.canSendLater && !planning && command('later', t('later.command'), t('later.command')),
    offered.canPublish && command('publish', t('contextMenu.publish'), t('contextMenu.publishHint')),
    ...offered.pluginCommands.map((pluginCommand) => {
      const { id, title, plugin } = pluginCommand
      return {
        kind: 'plugin-command',
        id: `command:${id}`,
        section: 'Commands',
        command: pluginCommandWord(pluginCommand),
        pluginCommand,
        label: title,
        description: title,
        source: plugin,
      } as const
    }),
  ].filter((item) => item !== false)
}

function mentionItem(suggestion: MentionSuggestion) {
  const { value } = suggestion
  const { description, marketplaceDisplayName: source } = value
  const common = { kind: 'mention', description, source, suggestion } as const
  if (suggestion.type === 'plugin') {
    const { id, displayName } = suggestion.value
    const section = isEnginePlugin(suggestion.value) ? 'Engines' : 'Tools'
    return { ...common, id: `plugin:${id}`, section, label: displayName } as const
  }
  const { name, pluginDisplayName, fromProject } = suggestion.value
  const label = [pluginDisplayName, skillDisplayName(suggestion.value)].filter(Boolean).join(': ')
  return { ...common, id: `skill:${name}`, section: fromProject ? 'Project' : 'Skills', label } as const
}
