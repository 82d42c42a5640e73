import type { UploadedAttachment } from '#shared/agent/api.ts'
import type { PluginMention } from '#shared/agent/turns.ts'
import type {
  PageName,
  PluginSection,
  PluginsTab,
  ProjectFilters,
  ProjectView,
  ProviderKind,
  SettingsSection,
  SkillAddress,
  SkillsTab,
} from './hash-routes.ts'

// The props of the lazily loaded pages.

type OnNavigate = (page: PageName) => void

/** The message that a project was created with. It is sent automatically unless the service has restarted since. */
export interface InitialPrompt {
  /** The service's generation at that moment; -1 when it wasn't ready. */
  generation: number
  conversationId: string
  prompt: string
  mentions: PluginMention[]
  images: never[]
  mode: 'planning' | 'normal'
  attachments: UploadedAttachment[]
}

/** A prompt to begin a new conversation with, which the person still edits and sends. */
export interface InitialDraft {
  conversationId: string
  draft: { prompt: string; mentions: PluginMention[]; skillRequest?: 'conversation' | 'style' }
}

export interface ProjectShellProps {
  projectId: string
  conversationId?: string
  view?: ProjectView
  onViewChange: (view: ProjectView | 'workspace', options?: { replace?: boolean }) => void
  initialPrompt?: InitialPrompt
  initialDraft?: InitialDraft
  onInitialPromptHandled: () => void
  onInitialDraftHandled: () => void
  onOpenConversation: (conversationId: string, replace?: boolean) => void
  onNavigate: OnNavigate
  onHome: () => void
  homeLabel: string
}

interface PluginTry {
  mention?: PluginMention
  /** The id of a plugin that the project must have on. */
  turnOn?: string
  newProjectType?: string
  skillRequest?: 'conversation' | 'style'
}

/** Opens a conversation with a prompt that uses a plugin or a skill, in a project of its own if none is given. */
export type OnTryPlugin = (what: PluginTry, text: string, projectId?: string) => Promise<void>

export interface PluginBuilderProps {
  sessionId: string
  conversationId?: string
  onOpenConversation: (conversationId: string, replace?: boolean) => void
  onNavigate: OnNavigate
  onTryPlugin: OnTryPlugin
}

export interface SettingsPageProps {
  section: SettingsSection
  agent?: string
  /** The route as it was opened; its kind is where the list of providers begins. */
  providersLink: { kind?: ProviderKind }
  onSectionChange: (section: SettingsSection, agent?: string) => void
  onLeave: () => void
  onOpenOnboarding: (step?: 'welcome' | 'connect') => void
}

export interface SkillsPageProps {
  skill?: SkillAddress
  tab?: SkillsTab
  onOpenSkill: (skill?: SkillAddress) => void
  onTabChange: (tab: SkillsTab) => void
  onOpenPlugin: (pluginId: string) => void
  onTryPlugin: OnTryPlugin
}

export interface PluginsSettingsProps {
  pluginId?: string
  section?: PluginSection
  tab?: PluginsTab
  onPluginChange: (pluginId?: string, tab?: PluginsTab) => void
  onTabChange: (tab: PluginsTab) => void
  onTryPlugin: OnTryPlugin
}

export interface GamesPageProps {
  onNavigate: OnNavigate
  /** Opens a game's page. */
  onBrivalto: (gameId: string) => void
}

export interface CommunityProfilePageProps {
  authorId: string
  onNavigate: OnNavigate
  onBack: () => void
  onOpenGame: (gameId: string) => void
}

export interface GamePlayerProps {
  gameId: string
  onBack: () => void
  backTo?: 'home'
  onNavigate: OnNavigate
  onBrivalto: (gameId: string) => void
}

export interface ProjectsPageProps extends ProjectFilters {
  onFiltersChange: (filters: ProjectFilters, replace?: boolean) => void
  onNavigate: OnNavigate
  onOpenProject: (projectId: string, view?: ProjectView) => void
}

export interface HomeCommunityProps {
  columns: number
  onCommunity: () => void
  onOpenGame: (gameId: string) => void
}
