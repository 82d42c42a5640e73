/*
 * Draws a small icon button whose refresh icon spins while `running`; this doesn't block clicks,
 * so callers pass `disabled` as well.
 */
import { RefreshIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'

interface RecheckButtonProps {
  label: string
  running: boolean
  disabled: boolean
  onClick: () => void
}

export function RecheckButton({ running, ...button }: RecheckButtonProps) {
  return (
    <IconButton size="sm" {...button}>
      <RefreshIcon className={running ? 'spin' : undefined} />
    </IconButton>
  )
}
