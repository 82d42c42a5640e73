import { listPluginStarters } from '../../client/requests/plugins.ts'
import { useRead } from '../../client/use-read.ts'
import { lazyPart } from '../../ui/behavior/lazy-part.tsx'

// Most people have no starters, and their code would be part of every first load.
const StarterButtons = lazyPart(async () => (await import('./starter-buttons.tsx')).StarterButtons)

/** The first prompts that plugins suggest. A failed read shows none. */
export function HomeStarters() {
  const { data: starters } = useRead(['plugin-starters'], () => listPluginStarters())
  return starters && starters.commands.length > 0 && <StarterButtons {...starters} />
}
