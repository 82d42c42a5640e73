import { t } from '../../i18n/translate.ts'
import { lazyPart } from '../../ui/behavior/lazy-part.tsx'
import './new-game.css'
import './texts.ts'

// Rarely needed, and the dialogs are part of the first load.
const PluginCapabilityList = lazyPart(
  async () => (await import('../../widgets/plugins/capabilities.tsx')).PluginCapabilityList,
)

interface NewProjectRightsProps {
  /** The name of a plugin, or of its project type. */
  name: string
  /** What the plugin asks for and wasn't allowed yet. */
  asks: readonly string[]
}

/** Creating a project turns its plugins on, which allows what they ask for. */
export function NewProjectRights({ name, asks }: NewProjectRightsProps) {
  return (
    <section className="new-project-rights">
      <strong>{t('createDialog.allows', { name })}</strong>
      <PluginCapabilityList capabilities={asks} />
    </section>
  )
}
