import { Suspense, type ComponentType } from 'react'
import { t } from '../../i18n/translate.ts'
import type { PageName } from '../../navigation/hash-routes.ts'
import { PageFrame, WindowDragRegion } from '../../shell/frame/page-frame.tsx'
import { useProjectList } from '../../shell/sidebar/use-project-list.ts'
import { InfoIcon, PlusIcon, RefreshIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { Skeleton } from '../../ui/kit/waiting.tsx'
import { Tooltip } from '../../ui/overlays/tooltip.tsx'
import { useProjectActions } from '../../widgets/project-list/project-actions.tsx'
import { ProjectCard } from '../../widgets/project-list/project-card.tsx'
import { HOME_PROJECT_TYPES, openNewGame } from '../../widgets/project-list/project-types.ts'
import { usePluginProjectTypes } from '../../widgets/project-list/use-plugin-project-types.ts'
import { NewGameCard } from '../new-game/new-game-card.tsx'
import { ExampleGrid } from './example-grid.tsx'
import { HomeStarters } from './home-starters.tsx'
import './home.css'
import './texts.ts'
import { useExamples } from './use-examples.ts'
import { useShelfColumns } from './use-shelf-columns.ts'
import '../../widgets/project-list/texts.ts'

export interface HomeCommunityProps {
  columns: number
  onCommunity: () => void
  onOpenGame: (gameId: string) => void
}

interface HomePageProps {
  HomeCommunity: ComponentType<HomeCommunityProps>
  onNavigate: (page: PageName) => void
  onOpenProject: (projectId: string) => void
  onOpenGame: (gameId: string) => void
}

export function HomePage({ HomeCommunity, onNavigate, onOpenProject, onOpenGame }: HomePageProps) {
  const { projects, status, error, reload, activity } = useProjectList()
  const { actionsFor, dialogs, error: actionError } = useProjectActions(reload)
  const pluginTypes = usePluginProjectTypes().types ?? []
  const examples = useExamples()
  const { section, columns } = useShelfColumns()
  const isFirstRun = status === 'ready' && projects.length === 0
  const shown = projects.slice(0, columns)
  const showTypes = new Set(shown.map(({ type }) => type)).size > 1
  return (
    <PageFrame activePage="home" onNavigate={onNavigate}>
      <main className="home-page">
        <WindowDragRegion />
        <div className="home-inner">
          {status === 'error' && (
            <Alert
              tone="danger"
              action={
                <Button size="sm" variant="ghost" icon={<RefreshIcon size="sm" />} onClick={reload}>
                  {t('common.retry')}
                </Button>
              }
            >
              {error}
            </Alert>
          )}
          <section ref={section} className="home-section" aria-labelledby="home-new-game">
            <header className={isFirstRun ? 'home-section-head is-first' : 'home-section-head'}>
              {isFirstRun ? (
                <div>
                  <h1 id="home-new-game">{t('home.firstTitle')}</h1>
                  <p>{t('home.firstHint')}</p>
                </div>
              ) : (
                <h1 id="home-new-game">{t('home.newGame')}</h1>
              )}
              <NewGameActions />
            </header>
            <div className="new-game-grid">
              {[...HOME_PROJECT_TYPES, ...pluginTypes.map(({ id }) => id)].map((type) => (
                <NewGameCard key={type} type={type} pluginTypes={pluginTypes} />
              ))}
            </div>
            <HomeStarters />
          </section>

          {status === 'loading' && <LoadingShelf columns={columns} />}
          {shown.length > 0 && (
            <section className="home-section" aria-labelledby="home-continue">
              <header className="home-section-head">
                <h2 id="home-continue">{t('home.continue')}</h2>
                {projects.length > 1 && (
                  <Button size="sm" variant="ghost" onClick={() => onNavigate('projects')}>
                    {t('home.allProjects')}
                  </Button>
                )}
              </header>
              <div className="home-grid">
                {shown.map((project) => (
                  <ProjectCard
                    key={project.id}
                    project={project}
                    agentStatus={activity.get(project.id)}
                    actions={actionsFor(project)}
                    showType={showTypes}
                    onOpen={() => onOpenProject(project.id)}
                  />
                ))}
              </div>
            </section>
          )}
          {actionError && <Alert tone="danger">{actionError}</Alert>}

          {examples.length > 0 && (
            <section className="home-section" aria-labelledby="home-examples">
              <header className="home-section-head">
                <h2 id="home-examples">{t('home.startFromTemplate')}</h2>
              </header>
              <ExampleGrid examples={examples.slice(0, columns * 2)} onOpen={onOpenProject} />
            </section>
          )}
          <Suspense>
            <HomeCommunity
              columns={columns}
              onCommunity={() => onNavigate('community')}
              onOpenGame={onOpenGame}
            />
          </Suspense>
        </div>
        {dialogs}
      </main>
    </PageFrame>
  )
}

function NewGameActions() {
  const shortcut = /mac/i.test(navigator.platform) ? '⌘N' : 'Ctrl N'
  return (
    <>
      <Tooltip content={t('projectTypeChoice.pluginsAddTypes')} placement="bottom">
        <IconButton size="sm" label={t('projectTypeChoice.more')} title={undefined}>
          <InfoIcon />
        </IconButton>
      </Tooltip>
      <IconButton
        size="sm"
        label={t('home.newGame')}
        title={`${t('home.newGame')} ${shortcut}`}
        onClick={() => openNewGame({ type: 'general' })}
      >
        <PlusIcon />
      </IconButton>
    </>
  )
}

/** A placeholder of the shelf's size, so that nothing jumps. */
function LoadingShelf({ columns }: { columns: number }) {
  return (
    <section className="home-section home-loading" aria-label={t('projects.loading')} aria-busy>
      <div className="home-section-head" />
      <div className="home-grid">
        {Array.from({ length: columns }, (_, at) => (
          <div key={at} className="project-card-preview">
            <Skeleton height="100%" radius={0} />
          </div>
        ))}
      </div>
    </section>
  )
}
