import { t } from '../../../i18n/translate.ts'
import { PlayIcon, SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import type { Game } from '../game/use-game.ts'
import '../texts.ts'

/** Plays the game in a window of its own, or brings that window to the front. */
export function PlayButton({ game }: { game: Game }) {
  const { open, pending, checking, error } = game.player
  const { status } = game.project.preview
  const isStarting = !open && (status === 'waiting' || status === 'starting')
  const label = pending ? 'openingGame' : open ? 'returnToGame' : 'playInWindow'
  return (
    <IconButton
      size="sm"
      label={t(`workspace.${label}`)}
      active={open}
      disabled={pending || (checking && !error) || isStarting}
      onClick={game.play}
    >
      {pending ? <SpinnerIcon /> : <PlayIcon />}
    </IconButton>
  )
}
