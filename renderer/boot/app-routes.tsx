/*
 * Turns the current route into a page and gives that page callbacks that lead back to `navigate`.
 * `AppRoutes` holds what outlives a single page: project openings, the onboarding state,
 * notifications and alerts. It shows either the onboarding or `RoutePage`, which picks the page by
 * `route.page`. Most callbacks build a hash with a route helper and hand it to `navigate`, and the
 * new route then comes back down through `navigation`. The history entry's state travels beside
 * the hash and tells a game page where its way back leads.
 */
import { Suspense, useEffect } from 'react'
import { rememberLastProject } from '../client/general-preferences.ts'
import { MODELS_CHANGED_EVENT } from '../client/models-changed.ts'
import { useReadyGeneration } from '../client/use-runtime-state.ts'
import type { AppNavigation } from '../navigation/app-navigation.ts'
import {
  communityGameRoute,
  communityRoute,
  conversationRoute,
  pageRoute,
  pluginBuilderRoute,
  pluginRoute,
  pluginsTabRoute,
  projectRoute,
  projectsRoute,
  settingsRoute,
  skillRoute,
  skillsTabRoute,
  type AppRoute,
  type PageName,
} from '../navigation/hash-routes.ts'
import type { HistoryState } from '../navigation/navigation-state.ts'
import { PageFrame } from '../shell/frame/page-frame.tsx'
import { SidebarPage } from '../shell/frame/sidebar-page.tsx'
import { useNotificationTarget } from '../shell/notifications/desktop-notifications.ts'
import { RunAlerts } from '../shell/notifications/run-alerts.tsx'
import { HomePage } from '../start/home/home-page.tsx'
import { NewGameHost } from '../start/new-game/new-game-host.tsx'
import { OnboardingPage } from '../start/onboarding/onboarding-page.tsx'
import { useOnboardingState } from '../start/onboarding/use-onboarding-state.ts'
import { followPluginThemes } from '../ui/appearance/color-theme.ts'
import { pages } from './pages.ts'
import { RouteLoading } from './route-loading.tsx'
import './boot.css'
import './texts.ts'
import { useProjectOpenings } from './use-project-openings.ts'

/** Draws the page that the address names. */
export function AppRoutes({ navigation }: { navigation: AppNavigation }) {
  const openings = useProjectOpenings(navigation)
  const { route, navigate } = navigation
  useServiceChanges()
  // Undefined on other pages, so the project remembered last stays remembered there. Moving
  // between conversations of one project leaves the id as it is and doesn't run the effect again.
  const projectId = route.page === 'project' ? route.projectId : undefined
  useEffect(() => {
    if (projectId) rememberLastProject(projectId)
  }, [projectId])

  useNotificationTarget((id, conversationId) => openings.openConversation(id, conversationId))

  // Settings open at their general section. When the address already has the wanted hash, nothing
  // is navigated, so choosing the page that is open has no effect.
  const onNavigate = (page: PageName) => {
    const hash = page === 'settings' ? settingsRoute('general') : pageRoute(page)
    if (hash !== window.location.hash) navigate(hash)
  }

  const onboarding = useOnboardingState(route.page === 'home')
  const isPending = onboarding.state?.status === 'pending'
  // On the home page the onboarding also stands in while its state is still unknown, so the home
  // page doesn't flash up before a pending onboarding. Elsewhere it needs both a pending status
  // and a replay: on the settings page, "pending" without `replaying` still shows the settings.
  const isOnboarding =
    route.page === 'home' ? isPending || !onboarding.state : isPending && onboarding.replaying
  // The new game host and the alerts stand outside the choice, so they stay mounted when the page
  // changes or the onboarding ends.
  return (
    <>
      {isOnboarding ? (
        <OnboardingPage onboarding={onboarding} onFinished={() => navigate(pageRoute('home'))} />
      ) : (
        <RoutePage
          navigation={navigation}
          openings={openings}
          onNavigate={onNavigate}
          onOpenOnboarding={onboarding.open}
        />
      )}
      <NewGameHost onCreate={openings.openStarted} onOpen={openings.openProject} />
      <RunAlerts openProject={(id) => navigate(projectRoute(id))} />
    </>
  )
}

/** What the window knows of the service is out of date after a restart. */
function useServiceChanges() {
  const generation = useReadyGeneration()
  useEffect(() => {
    // The first generation is the normal start, with nothing out of date yet; from 2 on, listeners
    // are told that the models may have changed. The themes are followed anew for each generation,
    // and what `followPluginThemes` returns is the effect's cleanup, which React runs before the
    // next one.
    if (generation > 1) window.dispatchEvent(new Event(MODELS_CHANGED_EVENT))
    return followPluginThemes()
  }, [generation])
}

interface RoutePageProps {
  navigation: AppNavigation
  openings: ReturnType<typeof useProjectOpenings>
  onNavigate: (page: PageName) => void
  onOpenOnboarding: ReturnType<typeof useOnboardingState>['open']
}

/**
 * The switch narrows `route`, so each case can read only the fields of its own page. A page that
 * suspends shows the fallback of its case, mostly a frame with the right entry active. The home
 * page and the project shell have no boundary here.
 */
function RoutePage({ navigation, openings, onNavigate, onOpenOnboarding }: RoutePageProps) {
  const { route, navigate } = navigation
  const {
    ProjectShell,
    ProjectsPage,
    PluginBuilder,
    PluginsSettings,
    SkillsPage,
    SettingsPage,
    GamesPage,
    CommunityProfilePage,
    GamePlayer,
  } = pages
  // Without a state the game page leads back to the community; only the home page passes one.
  const openGame = (gameId: string, state?: HistoryState) => navigate(communityGameRoute(gameId), { state })
  const frame = (page: PageName) => <PageFrame activePage={page} onNavigate={onNavigate} />

  switch (route.page) {
    case 'home':
      return (
        <HomePage
          HomeCommunity={pages.HomeCommunity}
          onNavigate={onNavigate}
          onOpenProject={openings.openProject}
          onOpenGame={(gameId) => openGame(gameId, { gameReturnTo: 'home' })}
        />
      )

    case 'project': {
      const { projectId, conversationId, view } = route
      // The key remounts the shell for another project, so no component state passes from one
      // project to the next, while a new conversation or view only changes props. The spread comes
      // after the ids and before the callbacks: a handed-over prop could replace the former but
      // not the latter.
      return (
        <ProjectShell
          key={projectId}
          projectId={projectId}
          conversationId={conversationId}
          view={view}
          {...openings.handOver(conversationId)}
          onViewChange={(next, { replace } = {}) => navigate(projectViewRoute(route, next), { replace })}
          onOpenConversation={(id, replace) => openings.openConversation(projectId, id, replace)}
          onNavigate={onNavigate}
          onHome={() => navigate(navigation.projectReturnTo)}
          homeLabel={navigation.projectBackLabel}
        />
      )
    }

    case 'projects':
      return (
        <Suspense fallback={frame('projects')}>
          <ProjectsPage
            projectType={route.projectType}
            query={route.query}
            sort={route.sort}
            onFiltersChange={(filters, replace) => navigate(projectsRoute(filters), { replace })}
            onNavigate={onNavigate}
            onOpenProject={openings.openProject}
          />
        </Suspense>
      )

    case 'plugin-builder':
      // Keyed by session for the same reason: another conversation of the session keeps the
      // builder mounted.
      return (
        <Suspense fallback={<RouteLoading />}>
          <PluginBuilder
            key={route.sessionId}
            sessionId={route.sessionId}
            conversationId={route.conversationId}
            onOpenConversation={(id, replace) =>
              navigate(pluginBuilderRoute(route.sessionId, id), { replace })
            }
            onNavigate={onNavigate}
            onTryPlugin={openings.tryPlugin}
          />
        </Suspense>
      )

    case 'plugins':
      // The boundary is inside the sidebar page, so the sidebar stays while the content loads.
      // Plugin and tab changes replace the history entry, so Back leaves the page instead of
      // stepping through them.
      return (
        <SidebarPage activePage="plugins" onNavigate={onNavigate}>
          <Suspense>
            <PluginsSettings
              pluginId={route.pluginId}
              section={route.section}
              tab={route.tab}
              onPluginChange={(id, tab) => navigate(pluginRoute(id, tab), { replace: true, ...sameState() })}
              onTabChange={(tab) => navigate(pluginsTabRoute(tab), { replace: true, ...sameState() })}
              onTryPlugin={openings.tryPlugin}
            />
          </Suspense>
        </SidebarPage>
      )

    case 'skills':
      // Opening a skill adds a history entry, so Back returns to the list, while a tab change
      // replaces the entry. Opening a plugin goes to another page and so doesn't carry the state
      // along.
      return (
        <SidebarPage activePage="skills" onNavigate={onNavigate}>
          <Suspense>
            <SkillsPage
              skill={route.skill}
              tab={route.tab}
              onOpenSkill={(skill) => navigate(skillRoute(skill), sameState())}
              onTabChange={(tab) => navigate(skillsTabRoute(tab), { replace: true, ...sameState() })}
              onOpenPlugin={(id) => navigate(pluginRoute(id, 'installed'))}
              onTryPlugin={openings.tryPlugin}
            />
          </Suspense>
        </SidebarPage>
      )

    case 'settings':
      // A change of section alone replaces the history entry; one that names an agent adds an
      // entry, so Back returns from the agent.
      return (
        <Suspense fallback={<PageFrame activePage="settings" />}>
          <SettingsPage
            section={route.section}
            agent={route.agent}
            providersLink={route}
            onSectionChange={(section, agent) =>
              navigate(settingsRoute(section, agent), { replace: agent === undefined, ...sameState() })
            }
            onLeave={navigation.leaveSettings}
            onOpenOnboarding={onOpenOnboarding}
          />
        </Suspense>
      )

    case 'community':
      return (
        <Suspense fallback={frame('community')}>
          <GamesPage onNavigate={onNavigate} onBrivalto={(id) => openGame(id)} />
        </Suspense>
      )

    case 'community-profile':
      return (
        <Suspense fallback={frame('community')}>
          <CommunityProfilePage
            authorId={route.authorId}
            onNavigate={onNavigate}
            onBack={() => navigate(communityRoute(), { replace: true })}
            onOpenGame={(id) => openGame(id)}
          />
        </Suspense>
      )

    case 'game': {
      // The mark comes from the history entry, not the address, so a game reached by its bare
      // address counts as coming from the community. A further game opened from this page gets no
      // mark either: home, game A, game B leads back from B to the community.
      const fromHome = sameState().state.gameReturnTo === 'home'
      return (
        <Suspense fallback={frame(fromHome ? 'home' : 'community')}>
          <GamePlayer
            gameId={route.gameId}
            backTo={fromHome ? 'home' : undefined}
            onBack={() => navigate(fromHome ? pageRoute('home') : communityRoute(), { replace: true })}
            onNavigate={onNavigate}
            onBrivalto={(id) => openGame(id)}
          />
        </Suspense>
      )
    }
  }
}

/**
 * Keeps the open conversation when the view changes. The workspace is the default and is left out:
 * "workspace" with conversation "c1" gives `conversationRoute(projectId, 'c1', undefined)`, and
 * "design" without a conversation gives `projectRoute(projectId, 'design')`.
 */
function projectViewRoute(
  { projectId, conversationId }: Extract<AppRoute, { page: 'project' }>,
  next: 'design' | 'workspace',
) {
  const view = next === 'design' ? next : undefined
  return conversationId ? conversationRoute(projectId, conversationId, view) : projectRoute(projectId, view)
}

/** Keeps the history entry's back target while navigating within the same page. */
function sameState() {
  // An entry without a state has null here, which becomes an empty object so that its members can
  // be read. Call it at the moment of navigating, since `history.state` belongs to the entry that
  // is current then.
  return { state: (history.state ?? {}) as HistoryState }
}
