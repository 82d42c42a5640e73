import { createContext, use } from 'react'
import type { ContextUsage } from '#shared/agent/conversation-view.ts'
import type { ComposerPlugin } from '#shared/plugins/composer-capabilities.ts'
import type { MarkdownOptions } from '../../ui/markdown/markdown-context.ts'

/** What every view of a timeline may need. */
interface TimelineScope {
  projectId: string
  conversationId: string
  /** What links in answers can open. */
  links: MarkdownOptions
  plugins: readonly ComposerPlugin[]
  /** Rises when files may have changed, so that their pictures reload. */
  workspaceRevision: number
}

export const TimelineContext = createContext<TimelineScope>({
  projectId: '',
  conversationId: '',
  links: {},
  plugins: [],
  workspaceRevision: 0,
})

export function useTimelineScope() {
  return use(TimelineContext)
}

/** What the error of a failed turn offers. */
export interface ErrorOffers {
  retry?: {
    disabled: boolean
    onRetry: () => void
    /** Can answer in place of the conversation's model, which isn't offered any more. */
    replacement?: { name: string; onChoose: () => void }
  }
  limitResume?: NonNullable<ContextUsage['limitResume']> & { onChange: (on: boolean) => void }
}

export const ErrorOffersContext = createContext<ErrorOffers>({})
