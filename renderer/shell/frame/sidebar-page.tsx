import type { ReactNode } from 'react'
import type { PageName } from '../../navigation/hash-routes.ts'
import { PageFrame, WindowDragRegion } from './page-frame.tsx'

interface SidebarPageProps {
  activePage: PageName
  onNavigate: (page: PageName) => void
  children: ReactNode
}

/** A page that scrolls beside the sidebar. The class `page-wide` on its content gives it more width. */
export function SidebarPage({ activePage, onNavigate, children }: SidebarPageProps) {
  return (
    <PageFrame activePage={activePage} onNavigate={onNavigate}>
      <main className="sidebar-page">
        <WindowDragRegion />
        <div className="sidebar-page-inner">{children}</div>
      </main>
    </PageFrame>
  )
}

interface SidebarPageHeaderProps {
  /** For screen readers; sighted people see the page marked in the sidebar. */
  title: string
  lead?: ReactNode
  actions: ReactNode
}

export function SidebarPageHeader({ title, lead, actions }: SidebarPageHeaderProps) {
  return (
    <header className="sidebar-page-header">
      <h1 className="visually-hidden">{title}</h1>
      {lead}
      {actions}
    </header>
  )
}
