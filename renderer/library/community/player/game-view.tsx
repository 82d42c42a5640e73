/*
 * Draws the body of a game's page: the stage, the heading with its buttons, the description, the
 * share dialog and the comments. The stage holds the game's frame, a note that the game is in its
 * own window, or an alert, and the loader covers it while it waits. The play address has to pass
 * `safeGameUrl` before the frame or the window gets it. `playsHere` decides whether the frame
 * exists, and fullscreen depends on it too. A loaded frame reports its deployment, which ends the
 * loader and tells the parent.
 */
import { useEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import type { CommunityGame } from '#shared/publish/community.ts'
import { t } from '../../../i18n/translate.ts'
import { isFreeFocus } from '../../../ui/behavior/lost-focus.ts'
import { FullscreenIcon, PlayIcon, ShareIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Skeleton } from '../../../ui/kit/waiting.tsx'
import { useMessageFlood } from '../../../widgets/game-frame/message-flood.ts'
import { safeGameUrl } from '../../../widgets/publishing/game-url.ts'
import { CreatorLink } from '../creator-link.tsx'
import { formatCommunityDate } from '../formats.ts'
import { LikeCounter, type OnGameChange } from '../like-counter.tsx'
import '../texts.ts'
import { GameComments } from './comments.tsx'
import { CommunityLoader } from './loader.tsx'
import './player.css'
import { ShareGameDialog } from './share-dialog.tsx'
import { leaveFullscreen, useFullscreen } from './use-fullscreen.ts'
import { useGameWindow } from './use-game-window.ts'

/**
 * `allow-same-origin` leaves the game its own origin, which its storage needs. There is no token
 * for top navigation, so the frame can't navigate the page around it.
 */
const SANDBOX =
  'allow-downloads allow-forms allow-modals allow-pointer-lock allow-popups allow-popups-to-escape-sandbox allow-same-origin allow-scripts'

interface CommunityGameViewProps {
  gameId: string
  /** `undefined` while it loads. */
  game: CommunityGame | undefined
  /** The owner's menu. */
  actions: ReactNode
  /**
   * Runs each time the frame loads, with the deployment that it shows.
   */
  onPlayerLoad: (deploymentId: string) => void
  /**
   * Takes partial changes: a new comment count arrives as `stats` with that one field.
   */
  onChange: OnGameChange
  /** Follows the comments. */
  children: ReactNode
}

export function CommunityGameView({
  gameId,
  game,
  actions,
  onPlayerLoad,
  onChange,
  children,
}: CommunityGameViewProps) {
  const [isSharing, setSharing] = useState(false)
  // An id instead of a flag: when the game gets a new deployment, the ids differ and the loader
  // returns until the new frame has loaded.
  const [loadedDeployment, setLoadedDeployment] = useState<string>()
  // The frame is removed when the window opens. Forgetting the load makes the loader show again
  // when the game comes back here and starts afresh.
  const gameWindow = useGameWindow(gameId, () => setLoadedDeployment(undefined))
  const playUrl = game && safeGameUrl(game.playUrl)
  const isRefused = game !== undefined && !playUrl
  const frame = useRef<HTMLIFrameElement>(null)
  const isFlooding = useMessageFlood(playUrl, frame)
  // Compared with `false` because `isOpen` is `undefined` until the shell answers. Starting the
  // frame before that could run the game here and in its window at once.
  const playsHere = playUrl !== undefined && gameWindow.isOpen === false && !isFlooding
  const { ref: player, toggle: toggleFullscreen } = useFullscreen(playsHere)
  usePlayWithSpace(player)
  const isLoaded = game !== undefined && game.deploymentId === loadedDeployment
  // Also true while the game itself is being read, or the shell's answer is awaited. An error from
  // the window ends it, so that the loader doesn't cover the stage beside the message.
  const isLoading = !isLoaded && !isRefused && !isFlooding && !gameWindow.isOpen && !gameWindow.error

  // Serves the button that opens the window and the one that shows a window already open.
  const popOut = async () => {
    await leaveFullscreen()
    if (playUrl) gameWindow.open(playUrl, game.title)
  }
  // The dialog is rendered outside the stage, which fills the screen in fullscreen. Its link is
  // the game's page address if that passes the check, otherwise the play address.
  const share = () => {
    void leaveFullscreen()
    setSharing(true)
  }
  return (
    <div className="community-game">
      <div ref={player} className="community-stage" data-appearance="dark" aria-busy={isLoading}>
        {gameWindow.isOpen && (
          <div className="community-stage-note" role="status">
            <p>{t('community.poppedOut')}</p>
            <div>
              <Button onClick={gameWindow.close}>{t('community.playHere')}</Button>
              <Button variant="ghost" onClick={popOut}>
                {t('community.showWindow')}
              </Button>
            </div>
          </div>
        )}
        {(isRefused || isFlooding) && !gameWindow.isOpen && (
          <p className="community-stage-note" role="alert">
            {t(isRefused ? 'community.unsafeAddress' : 'community.floods')}
          </p>
        )}
        {game && playsHere && (
          <iframe
            key={game.deploymentId}
            ref={frame}
            aria-label={game.title}
            src={playUrl}
            sandbox={SANDBOX}
            allow="autoplay; fullscreen; clipboard-write; focus-without-user-activation 'none'"
            onLoad={() => {
              // The frame is keyed by deployment, so this id belongs to the frame that has just
              // loaded.
              setLoadedDeployment(game.deploymentId)
              onPlayerLoad(game.deploymentId)
            }}
          />
        )}
        <CommunityLoader loading={isLoading} />
      </div>

      {game ? (
        <div className="community-game-info">
          <GameHeading game={game} />
          <div className="community-game-actions">
            <LikeCounter game={game} variant="page" onChange={onChange} />
            <IconButton
              label={t('community.shareButton')}
              aria-haspopup="dialog"
              disabled={isRefused}
              onClick={share}
            >
              <ShareIcon />
            </IconButton>
            {gameWindow.isAvailable && !gameWindow.isOpen && (
              <IconButton label={t('community.openWindow')} disabled={isRefused} onClick={popOut}>
                <PlayIcon />
              </IconButton>
            )}
            <IconButton
              label={`${t('common.fullscreen')} (F)`}
              disabled={!playsHere}
              onClick={toggleFullscreen}
            >
              <FullscreenIcon />
            </IconButton>
            {actions}
          </div>
        </div>
      ) : (
        <div
          className="community-game-heading"
          role="status"
          aria-busy
          aria-label={t('community.loadingGame')}
        >
          <Skeleton width={240} height={22} />
          <Skeleton width={150} height={14} />
        </div>
      )}
      {gameWindow.error && <Alert tone="danger">{gameWindow.error}</Alert>}
      {game?.description && (
        <p className="community-text" dir="auto">
          {game.description}
        </p>
      )}
      {game && playUrl && isSharing && (
        <ShareGameDialog
          game={game}
          link={safeGameUrl(game.pageUrl ?? '') ?? playUrl}
          onClose={() => setSharing(false)}
        />
      )}
      {game && game.listingStatus !== 'unlisted' && (
        <GameComments
          game={game}
          onCountChange={(commentCount) => onChange(gameId, { stats: { commentCount } })}
        />
      )}
      {children}
    </div>
  )
}

/**
 * `bdi` keeps a title in a right-to-left script from reordering the text around it.
 */
function GameHeading({ game: { title, author, publishedAt } }: { game: CommunityGame }) {
  return (
    <div className="community-game-heading">
      <h1>
        <bdi>{title}</bdi>
      </h1>
      <p>
        <CreatorLink author={author} size="md" />
        <time dateTime={publishedAt}>{formatCommunityDate(publishedAt)}</time>
      </p>
    </div>
  )
}

/** A game that says "Press Space" has no focus yet. Space gives it the focus, instead of scrolling it out of view. */
function usePlayWithSpace(player: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const focusGame = (event: KeyboardEvent) => {
      // Looked up at each key press, because the frame comes and goes while the listener stays.
      const frame = player.current?.querySelector('iframe')
      if (event.key !== ' ' || !frame) return
      // With the top edge scrolled out of view, say at -40, Space scrolls the page as usual. In
      // fullscreen neither this nor the focus matters.
      const isInView = frame.getBoundingClientRect().top >= 0
      if (!document.fullscreenElement && !(isInView && isFreeFocus(event.target))) return
      // Stops the page from scrolling. This key press only moves the focus, and the game gets the
      // later ones.
      event.preventDefault()
      frame.focus()
    }
    window.addEventListener('keydown', focusGame)
    return () => window.removeEventListener('keydown', focusGame)
  }, [player])
}
