/*
 * Draws the button that asks for a copy of one example. It holds no state: the parent says through
 * remixing which example is being prepared, and learns of a press through onRemix.
 */
import type { ExampleSummary } from '#shared/projects/examples.ts'
import { t } from '../../i18n/translate.ts'
import { ShuffleIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import './texts.ts'

interface RemixButtonProps {
  example: ExampleSummary
  remixing: string | undefined
  onRemix: () => void
  variant?: 'primary'
}

export function RemixButton({ example: { id, name }, remixing, onRemix, variant }: RemixButtonProps) {
  // While example 'a' is being prepared, its button shows the spinner; the button for 'b' is
  // disabled too but keeps its label.
  const busy = remixing === id
  return (
    <Button
      size="sm"
      variant={variant}
      className="example-remix"
      title={t('examples.remixTitle')}
      aria-label={busy ? undefined : t('examples.remixName', { name })}
      disabled={remixing !== undefined}
      aria-busy={busy}
      icon={busy ? <Spinner size="sm" /> : <ShuffleIcon size="sm" />}
      onClick={onRemix}
    >
      {busy ? t('examples.preparingRemix') : t('examples.remix')}
    </Button>
  )
}
