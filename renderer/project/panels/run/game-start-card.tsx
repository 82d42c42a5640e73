import { t } from '../../../i18n/translate.ts'
import { GlobeIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { EmptyState } from '../../../ui/kit/messages.tsx'
import '../texts.ts'

interface GameStartCardProps {
  /** The web preview is on, but the project has nothing for it. */
  noWebProject?: boolean
  onOpenSettings?: () => void
}

/** In the game panel of a project that has no web game. */
export function GameStartCard({ noWebProject = false, onOpenSettings }: GameStartCardProps) {
  const reason = noWebProject ? 'noWebProject' : 'webPreviewOff'
  return (
    <EmptyState
      fill
      icon={<GlobeIcon size="lg" />}
      title={t(`workspace.${reason}`)}
      description={t(`workspace.${reason}Hint`)}
      action={
        onOpenSettings && <Button onClick={onOpenSettings}>{t('workspace.openProjectSettings')}</Button>
      }
    />
  )
}
