/*
 * Frames the settings: the navigation at the side and the current section in a scrolling area,
 * inside an error boundary. The section and agent come from the parent and change only through
 * onSectionChange. Which provider page is open is state here, above the keyed area, so it outlives
 * the section that shows it.
 */
import { Fragment, useRef, useState } from 'react'
import { t } from '../i18n/translate.ts'
import type { SettingsSection } from '../navigation/hash-routes.ts'
import { SETTINGS_NAV_GROUPS } from '../shell/command-menu/settings-nav.ts'
import { PageFrame, WindowDragRegion } from '../shell/frame/page-frame.tsx'
import { ErrorBoundary } from '../ui/behavior/error-boundary.tsx'
import { ArrowLeftIcon } from '../ui/icons/icon-set.tsx'
import { classes } from '../ui/kit/classes.ts'
import type { ProvidersView, SettingsPageProps } from './section-props.ts'
import { SECTIONS } from './sections.ts'
import './settings-page.css'
import './texts.ts'

const CATALOGUE: ProvidersView = { page: 'providers' }

export function SettingsPage({
  section,
  agent,
  providersLink,
  onSectionChange,
  onLeave,
  onOpenOnboarding,
}: SettingsPageProps) {
  const [providersView, setProvidersView] = useState<ProvidersView>(CATALOGUE)
  const scroller = useRef<HTMLElement>(null)
  // Going between the catalogue and a provider's page leaves the key of the scrolling area as it
  // is, so the element is kept and has to be scrolled to the top by hand.
  const showProvidersView = (view: ProvidersView) => {
    setProvidersView(view)
    scroller.current?.scrollTo(0, 0)
  }
  // Choosing the providers leads to the catalogue, even from a provider's page. The section is the
  // same then, so without the reset nothing would change.
  const openSection = (next: SettingsSection) => {
    if (next === 'providers') setProvidersView(CATALOGUE)
    onSectionChange(next)
  }
  const Section = SECTIONS[section]
  const title = sectionTitle(section)
  // An agent's page and a provider's page go without the section's title. The error boundary still
  // gets it as a label.
  const hasDetailHeader =
    agent !== undefined || (section === 'providers' && providersView.page === 'provider')
  return (
    <PageFrame
      activePage="settings"
      aside={<SettingsNavigation current={section} onOpen={openSection} onLeave={onLeave} />}
    >
      {/* The key makes each section, and each agent's page, start at the top. */}
      <main ref={scroller} key={`${section}/${agent}`} className="settings-scroll">
        <WindowDragRegion />
        <div className="settings-body">
          {!hasDetailHeader && <h1>{title}</h1>}
          <ErrorBoundary label={title}>
            <Section
              agent={agent}
              providersLink={providersLink}
              providersView={providersView}
              onProvidersViewChange={showProvidersView}
              onOpenSection={openSection}
              onOpenAgent={(id) => onSectionChange('agents', id)}
              onOpenOnboarding={onOpenOnboarding}
            />
          </ErrorBoundary>
        </div>
      </main>
    </PageFrame>
  )
}

/**
 * Billing has a text of its own and skips the search. A section that no navigation group lists is
 * titled with the general word for settings.
 */
function sectionTitle(section: SettingsSection) {
  if (section === 'billing') return t('settings.nav.billing')
  const item = SETTINGS_NAV_GROUPS.flatMap(({ items }) => items).find((each) => each.section === section)
  return t(item?.label ?? 'common.settings')
}

interface SettingsNavigationProps {
  current: SettingsSection
  onOpen: (section: SettingsSection) => void
  onLeave: () => void
}

/**
 * Lists the groups in the order of SETTINGS_NAV_GROUPS. The active entry is marked twice, by a
 * class for the eye and by aria-current for screen readers.
 */
function SettingsNavigation({ current, onOpen, onLeave }: SettingsNavigationProps) {
  return (
    <nav className="settings-nav" aria-label={t('settings.nav.label')}>
      <button type="button" className="sidebar-item settings-nav-back" onClick={onLeave}>
        <ArrowLeftIcon />
        <span>{t('navigation.backToApp')}</span>
      </button>
      {SETTINGS_NAV_GROUPS.map(({ heading, items }) => (
        <Fragment key={heading ?? ''}>
          {heading && <div className="settings-nav-heading">{t(heading)}</div>}
          {items.map(({ section, label, icon: SectionIcon }) => (
            <button
              key={section}
              type="button"
              className={classes('sidebar-item', section === current && 'is-active')}
              aria-current={section === current ? 'page' : undefined}
              onClick={() => onOpen(section)}
            >
              <SectionIcon />
              <span>{t(label)}</span>
            </button>
          ))}
        </Fragment>
      ))}
    </nav>
  )
}
