import { lazy, type ComponentType } from 'react'
import type {
  CommunityProfilePageProps,
  GamePlayerProps,
  GamesPageProps,
  HomeCommunityProps,
  PluginBuilderProps,
  PluginsSettingsProps,
  ProjectShellProps,
  ProjectsPageProps,
  SettingsPageProps,
  SkillsPageProps,
} from '../navigation/page-props.ts'
import type { HomeComposerBoxProps } from '../widgets/composer/home/first-message.ts'

interface Pages {
  ProjectShell: ComponentType<ProjectShellProps>
  ProjectsPage: ComponentType<ProjectsPageProps>
  PluginBuilder: ComponentType<PluginBuilderProps>
  PluginsSettings: ComponentType<PluginsSettingsProps>
  SkillsPage: ComponentType<SkillsPageProps>
  SettingsPage: ComponentType<SettingsPageProps>
  GamesPage: ComponentType<GamesPageProps>
  CommunityProfilePage: ComponentType<CommunityProfilePageProps>
  GamePlayer: ComponentType<GamePlayerProps>
  /** The last section of Home. */
  HomeCommunity: ComponentType<HomeCommunityProps>
  /** The prompt box of the new-game dialog. */
  HomeComposerBox: ComponentType<HomeComposerBoxProps>
}

/** The pages that load lazily. */
export const pages: Pages = {
  ProjectShell: page(async () => (await import('../project/project-shell.tsx')).ProjectShell),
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
  HomeCommunity: page(async () => (await import('../library/community/home-community.tsx')).HomeCommunity),
  HomeComposerBox: page(
    async () => (await import('../widgets/composer/home/home-composer-box.tsx')).HomeComposerBox,
  ),
}

/** A page in a module of its own. */
export function page<Props>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  return lazy(async () => ({ default: await load() })) as ComponentType<Props>
}
