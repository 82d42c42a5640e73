import { createContext, use } from 'react'
import type { PluginCommandView, PluginStarter, ProjectPlugin } from '#shared/plugins/plugin-views.ts'
import { matchesWhen, type WhenContext } from '#shared/plugins/plugin-when.ts'

export type PluginSlot = PluginCommandView['slots'][number]['slot']

/** Empty for a command that ran in the interface. A failure has been shown to the person already. */
export interface PluginCommandOutcome {
  result?: unknown
  error?: string
}

type WaitingPlugin = Pick<ProjectPlugin, 'id' | 'displayName' | 'capabilities'>

export interface PluginCommands {
  commands: readonly PluginCommandView[]
  when: WhenContext
  run: (command: PluginCommandView, options?: { input?: unknown }) => Promise<PluginCommandOutcome>
  /** Plugins that could start the project's game once the person allows them. */
  waiting: readonly WaitingPlugin[]
  allow: (plugin: WaitingPlugin) => Promise<void>
}

/** The project window provides it. Outside one there are no commands. */
export const PluginCommandsContext = createContext<PluginCommands>({
  commands: [],
  when: { values: {} },
  run: () => Promise.resolve({}),
  waiting: [],
  allow: () => Promise.resolve(),
})

/** The commands that the open project's plugins offer in one place. */
export function usePluginCommands(slot: PluginSlot): PluginCommands {
  const all = use(PluginCommandsContext)
  return { ...all, commands: commandsForSlot(all.commands, slot, all.when) }
}

export function commandsForSlot<Command extends Pick<PluginCommandView, 'slots'>>(
  commands: readonly Command[],
  slot: PluginSlot,
  when: WhenContext,
): Command[] {
  return commands.filter(({ slots }) =>
    slots.some((each) => each.slot === slot && matchesWhen(each.when, when)),
  )
}

/** A slash name is enough to be offered, unless the command also has the slot: then its `when` decides. */
export function composerSlashCommands(
  commands: readonly PluginCommandView[],
  when: WhenContext,
): PluginCommandView[] {
  const slotted = commandsForSlot(commands, 'composer.slash', when)
  return commands.filter((command) =>
    command.slots.some(({ slot }) => slot === 'composer.slash')
      ? slotted.includes(command)
      : command.slash !== undefined,
  )
}

export function pluginCommandPrompt({ prompt, skill }: PluginStarter['run']): string {
  return skill ? `Use the ${skill} skill.\n\n${prompt}` : prompt
}

/** Whether the command runs in the service; the others run in the interface. */
export function runsPluginCode({ run }: PluginCommandView): boolean {
  return 'tool' in run || 'native' in run
}

export function buildsWeb({ run }: PluginCommandView): boolean {
  return 'native' in run && run.build === 'web'
}
