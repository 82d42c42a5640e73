import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import type { HomeCommunityProps } from '../../start/home/home-page.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { CommunityCard } from './game-cards.tsx'
import { popularCommunityGames } from './game-filters.ts'
import './texts.ts'
import { loadCommunityList, useCachedList, useCommunity } from './use-community.ts'

const ROWS = 2

/** Absent while there are no games to show, also after a failure. */
export function HomeCommunity({ columns, onCommunity, onOpenGame }: HomeCommunityProps) {
  const community = useCommunity()
  const { cache } = community
  useRead(['home-community', cache.viewer], async (signal) =>
    cache.isCommunityListFresh() ? null : loadCommunityList(community, signal),
  )
  const games = popularCommunityGames(useCachedList(cache) ?? [], columns * ROWS)
  if (games.length === 0) return null
  return (
    <section className="home-section" aria-labelledby="home-community">
      <header className="home-section-head">
        <h2 id="home-community">{t('home.communityPopular')}</h2>
        <Button size="sm" variant="ghost" onClick={onCommunity}>
          {t('home.toCommunity')}
        </Button>
      </header>
      <div className="home-grid">
        {games.map((game) => (
          <CommunityCard
            key={game.id}
            game={game}
            onOpen={onOpenGame}
            onChange={cache.updateCachedCommunityGame}
          />
        ))}
      </div>
    </section>
  )
}
