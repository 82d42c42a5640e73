import { useLayoutEffect, useRef, type ComponentProps, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import type { PageName } from '../../navigation/hash-routes.ts'
import '../../navigation/texts.ts'
import { PageFrame, WindowDragRegion } from '../../shell/frame/page-frame.tsx'
import { GameIcon } from '../../ui/game-icons/game-icon.tsx'
import { AlertIcon, ArrowLeftIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { Alert, EmptyState } from '../../ui/kit/messages.tsx'
import { isWithoutCommunity } from './failures.ts'
import './pages.css'
import './texts.ts'

/** By `scrollKey`, for as long as the window lives. */
const scrollPositions = new Map<string, number>()

interface CommunityPageFrameProps {
  onNavigate: (page: PageName) => void
  /** Without it the page has no header. */
  onBack?: () => void
  backTo?: 'community' | 'home'
  actions?: ReactNode
  scrollKey: string
  children: ReactNode
}

export function CommunityPageFrame({
  onNavigate,
  onBack,
  backTo = 'community',
  actions,
  scrollKey,
  children,
}: CommunityPageFrameProps) {
  const main = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    main.current!.scrollTop = scrollPositions.get(scrollKey) ?? 0
  }, [scrollKey])
  return (
    <PageFrame activePage={backTo} onNavigate={onNavigate}>
      <main
        ref={main}
        className="sidebar-page community-page"
        onScroll={({ currentTarget }) => scrollPositions.set(scrollKey, currentTarget.scrollTop)}
      >
        <WindowDragRegion />
        <div className="sidebar-page-inner page-wide">
          {onBack && (
            <header className="community-header">
              <Button variant="ghost" icon={<ArrowLeftIcon />} onClick={onBack}>
                {t(backTo === 'home' ? 'sidebar.home' : 'community.title')}
              </Button>
              {actions}
            </header>
          )}
          {children}
        </div>
      </main>
    </PageFrame>
  )
}

export function CommunityState({ icon, ...props }: ComponentProps<typeof EmptyState>) {
  return <EmptyState fill icon={props.tone === 'error' ? <AlertIcon size="lg" /> : icon} {...props} />
}

interface LoadFailureProps {
  failure: Error
  /** An earlier answer is still on the screen, so the failure takes one line above it. */
  hasContent?: boolean
  onRetry: () => void
}

export function LoadFailure({ failure, hasContent = false, onRetry }: LoadFailureProps) {
  const retry = (
    <Button size="sm" onClick={onRetry}>
      {t('common.retry')}
    </Button>
  )
  if (hasContent) {
    return (
      <Alert tone="danger" action={retry}>
        {isWithoutCommunity(failure) ? t('community.notConnected') : failure.message}
      </Alert>
    )
  }
  if (!isWithoutCommunity(failure))
    return <CommunityState tone="error" title={failure.message} action={retry} />
  return (
    <CommunityState
      art={<GameIcon name="internet" tone="neutral" />}
      title={t('community.notConnected')}
      description={t('community.notConnectedHint')}
    />
  )
}
