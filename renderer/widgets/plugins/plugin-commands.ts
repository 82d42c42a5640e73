import { createContext, use } from 'react'
import type { PluginCommandView } from '#shared/plugins/plugin-views.ts'
import { matchesWhen, type WhenContext } from '#shared/plugins/plugin-when.ts'

type Slot = PluginCommandView['slots'][number]['slot']

export interface PluginCommandOutcome {
  result?: unknown
  error?: string
}

interface PluginCommands {
  commands: readonly PluginCommandView[]
  when: WhenContext
  /** Never rejects: the window shows a failure. */
  run: (command: PluginCommandView, options?: { input?: unknown }) => Promise<PluginCommandOutcome>
}

/** The commands of the open project's plugins. The project window provides it. */
export const PluginCommandsContext = createContext<PluginCommands>({
  commands: [],
  when: { values: {} },
  run: async () => ({}),
})

export function usePluginCommands(slot: Slot): Omit<PluginCommands, 'when'> {
  const { commands, when, run } = use(PluginCommandsContext)
  return { commands: commandsForSlot(commands, slot, when), run }
}

function commandsForSlot(commands: readonly PluginCommandView[], slot: Slot, when: WhenContext) {
  return commands.filter(({ slots }) =>
    slots.some((each) => each.slot === slot && matchesWhen(each.when, when)),
  )
}
