import type { CommunityGame } from '#shared/publish/community.ts'
import { errorText } from '../../client/api-error.ts'
import { setCommunityGameLike } from '../../client/requests/community.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { useAuth } from '../../shell/account/auth-context.ts'
import { EyeIcon, HeartIcon, SpinnerIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import './cards.css'
import type { GameChange } from './community-cache.ts'
import { statusOf } from './failures.ts'
import { countValues, formatCompactCount } from './formats.ts'
import './texts.ts'
import { communityViewerKey, useTokenRequest } from './use-community.ts'

export type OnGameChange = (gameId: string, change: GameChange) => void

interface LikeCounterProps {
  game: CommunityGame
  /** Without it the likes are only shown. */
  onChange?: OnGameChange
  variant?: 'card' | 'page'
}

/** A game's views and likes. */
export function LikeCounter(props: LikeCounterProps) {
  const viewer = communityViewerKey(useAuth().state)
  return <ViewerLikeCounter key={`${viewer} ${props.game.id}`} {...props} />
}

function ViewerLikeCounter({ game, onChange, variant = 'card' }: LikeCounterProps) {
  const { id, title, stats } = game
  const { state, openSignIn } = useAuth()
  const requestToken = useTokenRequest()
  const like = useAction(likeErrorText)
  const isLiked = state.status === 'signed-in' && stats?.liked === true

  const toggle = (report: OnGameChange) => {
    if (state.status !== 'signed-in') return openSignIn()
    void like.run(async () => {
      const token = await requestToken()
      if (token)
        report(id, { stats: { liked: !isLiked, ...(await setCommunityGameLike(id, token, !isLiked)) } })
    })
  }

  const size = variant === 'page' ? 'md' : 'sm'
  const views = stats
    ? t('community.views', countValues(stats.viewCount))
    : t('community.viewCountUnavailable')
  const likes = stats ? t('community.likes', countValues(stats.likeCount)) : t('community.likesUnavailable')
  const heart = (
    <>
      {like.busy ? <SpinnerIcon size={size} /> : <HeartIcon size={size} />}
      {stats ? formatCompactCount(stats.likeCount) : '—'}
    </>
  )
  return (
    <>
      <span className={`community-counts community-counts-${variant}`}>
        <span className="community-count" role="img" aria-label={views} title={views}>
          <EyeIcon size={size} />
          {stats ? formatCompactCount(stats.viewCount) : '—'}
        </span>
        {onChange && game.listingStatus !== 'unlisted' ? (
          <Button
            variant="ghost"
            size={size}
            className={classes('community-count community-like', isLiked && 'is-liked')}
            aria-label={t(isLiked ? 'community.unlikeGame' : 'community.likeGame', { title })}
            aria-pressed={isLiked}
            aria-disabled={like.busy} // `disabled` would drop the keyboard focus
            aria-haspopup={state.status === 'signed-out' ? 'dialog' : undefined}
            title={likes}
            disabled={!stats || state.status === 'loading'}
            onClick={() => toggle(onChange)}
          >
            {heart}
          </Button>
        ) : (
          <span className="community-count" role="img" aria-label={likes} title={likes}>
            {heart}
          </span>
        )}
      </span>
      {like.error && (
        <span className="community-like-error" role="alert">
          {like.error}
        </span>
      )}
    </>
  )
}

function likeErrorText(failure: unknown) {
  if (statusOf(failure) === 429) return t('community.likeRateLimited')
  return statusOf(failure) === 503 ? t('community.likeUnavailable') : errorText(failure)
}
