import { lazy, type ComponentType } from 'react'
import { lazyPart } from '../ui/behavior/lazy-part.tsx'
import { RouteLoading } from './route-loading.tsx'

/** The pages that load lazily. */
export const pages = {
  ProjectShell: lazyPart(
    async () => (await import('../project/project-shell.tsx')).ProjectShell,
    RouteLoading,
  ),
  ProjectsPage: page(async () => (await import('../library/projects/projects-page.tsx')).ProjectsPage),
  PluginBuilder: page(
    async () => (await import('../library/plugins/builder/builder-page.tsx')).PluginBuilder,
  ),
  PluginsSettings: page(async () => (await import('../library/plugins/plugins-page.tsx')).PluginsSettings),
  SkillsPage: page(async () => (await import('../library/skills/skills-page.tsx')).SkillsPage),
  SettingsPage: page(async () => (await import('../settings/settings-page.tsx')).SettingsPage),
  GamesPage: page(async () => (await import('../library/community/games-page.tsx')).GamesPage),
  CommunityProfilePage: page(
    async () => (await import('../library/community/profile-page.tsx')).CommunityProfilePage,
  ),
  GamePlayer: page(async () => (await import('../library/community/player/game-player.tsx')).GamePlayer),
  /** The last section of Home. */
  HomeCommunity: page(async () => (await import('../library/community/home-community.tsx')).HomeCommunity),
}

/** A page in a module of its own. */
function page<Props>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  return lazy(async () => ({ default: await load() })) as ComponentType<Props>
}
