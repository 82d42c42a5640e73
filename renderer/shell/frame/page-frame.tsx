import type { ReactNode } from 'react'
import type { PageName } from '../../navigation/hash-routes.ts'
import { classes } from '../../ui/kit/classes.ts'
import { AppSidebar } from '../sidebar/app-sidebar.tsx'
import { useSidebarFrameStyle } from '../sidebar/sidebar-layout.ts'
import './frame.css'

interface PageFrameProps {
  activePage: PageName
  /** A column of the page's own navigation. */
  aside?: ReactNode
  /** Without it the frame is bare: no sidebar. */
  onNavigate?: (page: PageName) => void
  children?: ReactNode
}

export function PageFrame({ activePage, aside, onNavigate, children }: PageFrameProps) {
  const sheet = (
    <div className={classes('page-sheet', aside !== undefined && 'page-sheet-with-aside')}>
      {aside !== undefined && <aside className="page-aside">{aside}</aside>}
      {children}
    </div>
  )
  if (!onNavigate) return <div className="page-frame is-bare">{sheet}</div>
  return (
    <NavigableFrame activePage={activePage} onNavigate={onNavigate}>
      {sheet}
    </NavigableFrame>
  )
}

function NavigableFrame({
  activePage,
  onNavigate,
  children,
}: Required<Pick<PageFrameProps, 'activePage' | 'onNavigate' | 'children'>>) {
  const { className, style } = useSidebarFrameStyle()
  return (
    <div className={`page-frame${className}`} style={style}>
      <AppSidebar activePage={activePage} onNavigate={onNavigate} />
      {children}
    </div>
  )
}

/** The strip at the top by which a window without a title bar is moved. The first child of a page's main element. */
export function WindowDragRegion() {
  return <div className="window-drag-region" aria-hidden />
}
