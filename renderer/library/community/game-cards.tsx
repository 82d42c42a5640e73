/*
 * Draws community games as a grid of cards, with a skeleton grid for the time of loading. The grid
 * limits how many cards are drawn and passes the shared handlers through to each. A card finds its
 * own cover, which may have to be fetched, and falls back to an icon. Opening a game and changing
 * its likes are left to the callbacks.
 */
import { useState, type ReactNode } from 'react'
import { shortened } from '#shared/core/text-start.ts'
import type { CommunityGame } from '#shared/publish/community.ts'
import { getCommunityDeploymentCover } from '../../client/requests/community.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { useIncrementalList } from '../../ui/behavior/use-incremental-list.tsx'
import { GamepadIcon } from '../../ui/icons/icon-set.tsx'
import { useBlobUrl } from '../../ui/images/use-blob-url.ts'
import { Skeleton } from '../../ui/kit/waiting.tsx'
import { useNearViewport } from '../../widgets/media/use-near-viewport.ts'
import '../../widgets/project-list/project-cover.css'
import './cards.css'
import { CreatorLink } from './creator-link.tsx'
import { formatCommunityDate, isHttpsAddress } from './formats.ts'
import { LikeCounter, type OnGameChange } from './like-counter.tsx'
import './texts.ts'

/** A whole description could be taller than the window. */
const MAX_TOOLTIP_LENGTH = 300

interface SharedCardProps {
  onOpen: (gameId: string) => void
  /** Lets the owner see the covers of unlisted games. */
  accessToken?: string
  /** Without it the likes are only shown. */
  onChange?: OnGameChange
}

interface CommunityGridProps extends SharedCardProps {
  games: readonly CommunityGame[]
  /** Remembers how many cards were shown. */
  keepPageAs?: string
  /** The owner's controls for a card. */
  owned?: (game: CommunityGame) => ReactNode
}

/**
 * `card` gathers the remaining shared props, so a prop added to `SharedCardProps` reaches the
 * cards without a change here. `games` may be longer than what is drawn: only the first `limit`
 * entries become cards.
 */
export function CommunityGrid({ games, keepPageAs, owned, ...card }: CommunityGridProps) {
  const { limit, next } = useIncrementalList(games.length, keepPageAs)
  return (
    <>
      <div className="community-grid">
        {games.slice(0, limit).map((game) => (
          <CommunityCard key={game.id} game={game} actions={owned?.(game)} {...card} />
        ))}
      </div>
      {next && <div className="community-more">{next}</div>}
    </>
  )
}

/**
 * The placeholders are keyed by position, which is enough because they have no identity or state
 * of their own.
 */
export function CommunitySkeletonGrid({ count = 8 }: { count?: number }) {
  return (
    <div className="community-grid" role="status" aria-busy aria-label={t('community.loading')}>
      {Array.from({ length: count }, (_, at) => (
        <div key={at} className="community-card-skeleton">
          <Skeleton height="auto" radius={10} />
          <Skeleton width="62%" height={14} />
          <Skeleton width="38%" />
        </div>
      ))}
    </div>
  )
}

interface CommunityCardProps extends SharedCardProps {
  game: CommunityGame
  actions?: ReactNode
}

/**
 * `ref` has to stay on the article: `near` is derived from it and decides when a cover that needs
 * fetching is requested.
 */
export function CommunityCard({ game, onOpen, accessToken, onChange, actions }: CommunityCardProps) {
  const { ref, near } = useNearViewport<HTMLElement>()
  const cover = useCommunityCover(game, accessToken, near)
  // Holds the address that failed, so the icon gives way again once the game has another cover.
  const [brokenCover, setBrokenCover] = useState<string>()
  // A card with `actions` shows the publishing date where others link to the creator. The tooltip
  // uses the title when the description is empty, and the cover is requested without telling its
  // host the page's address.
  return (
    <article ref={ref} className="community-card">
      <div className="project-card-preview">
        {cover && cover !== brokenCover ? (
          <img
            src={cover}
            alt=""
            loading="lazy"
            referrerPolicy="no-referrer"
            onError={() => setBrokenCover(cover)}
          />
        ) : (
          <span className="project-cover-placeholder" aria-hidden>
            <GamepadIcon size={28} />
          </span>
        )}
      </div>
      <h2>
        <button
          type="button"
          title={shortened(game.description || game.title, MAX_TOOLTIP_LENGTH)}
          onClick={() => onOpen(game.id)}
        >
          <bdi>{game.title}</bdi>
        </button>
      </h2>
      <div className="community-card-meta">
        {actions ? (
          <time dateTime={game.publishedAt}>{formatCommunityDate(game.publishedAt)}</time>
        ) : (
          <CreatorLink author={game.author} />
        )}
        <LikeCounter game={game} onChange={onChange} />
        {actions}
      </div>
    </article>
  )
}

/** An HTTPS cover is shown directly. Any other is fetched through the service, once `enabled`. */
function useCommunityCover(
  { id, deploymentId, coverUrl }: CommunityGame,
  accessToken: string | undefined,
  enabled: boolean,
) {
  // Hooks must run on each render, so `enabled` switches the request off where it isn't needed:
  // far from the viewport, without a cover, or with an HTTPS one. The deployment and the token are
  // part of the key, so a new deployment or another token doesn't reuse an earlier cover.
  const { data } = useRead(
    ['published-cover', id, deploymentId, accessToken],
    async () => (await getCommunityDeploymentCover(id, deploymentId, accessToken)) ?? null,
    { enabled: enabled && Boolean(coverUrl) && !isHttpsAddress(coverUrl) },
  )
  const fetched = useBlobUrl(data)
  return isHttpsAddress(coverUrl) ? coverUrl : fetched
}
