/*
 * Builds the settings page about the app: its identity and version, a button that reopens the
 * onboarding, the release notes, the data groups and the acknowledgements. One update state feeds
 * the version, the status, the error box and the changelog, so they agree with each other while it
 * changes.
 */
import { parseChangelog } from '#shared/desktop/changelog.ts'
import changelog from '../../../CHANGELOG.md?raw'
import { t } from '../../i18n/translate.ts'
import '../../navigation/texts.ts'
import { BrandLogoIcon } from '../../shell/sidebar/brand-logo.tsx'
import { useUpdateState } from '../../shell/sidebar/use-update-state.ts'
import { ChatIcon, GlobeIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { ProviderMark } from '../../widgets/providers/provider-mark.tsx'
import { BUILD_LINKS } from '../parts/build-links.ts'
import { SettingsGroup, SettingsIdentity, SettingsRow } from '../parts/settings-layout.tsx'
import type { SectionProps } from '../section-props.ts'
import './about-section.css'
import { Acknowledgements } from './acknowledgements.tsx'
import { Changelog } from './changelog.tsx'
import { DiagnosticsGroup, UsageDataGroup } from './data-groups.tsx'
import { IconLink } from './icon-link.tsx'
import './texts.ts'
import { UpdateError, UpdateStatus } from './update-status.tsx'

/**
 * The raw import delivers the Markdown as a string in the bundle. Parsing it here happens once at
 * load, and each render passes on the same result.
 */
const RELEASE_NOTES = parseChangelog(changelog)

/**
 * The titles are text keys, not words; ProjectLinks translates them when it renders. They also
 * serve as React keys there, so each must be unique.
 */
const ABOUT_LINKS = [
  {
    url: BUILD_LINKS.repository,
    title: 'settings.about.repository',
    icon: <ProviderMark provider="github" size={16} />,
  },
  { url: BUILD_LINKS.site, title: 'settings.about.website', icon: <GlobeIcon /> },
  { url: BUILD_LINKS.issues, title: 'settings.about.reportIssue', icon: <ChatIcon /> },
]

export function AboutSection({ onOpenSection, onOpenOnboarding }: SectionProps) {
  const update = useUpdateState()
  // Until there is an update state, the version set at build time is shown. Only null or undefined
  // leads to that fallback.
  const version: string = update?.currentVersion ?? import.meta.env.APP_VERSION
  return (
    <>
      <SettingsGroup label={t('settings.nav.about')}>
        <SettingsIdentity
          picture={<BrandLogoIcon size={44} />}
          name="Brivalto"
          detail={<code>v{version}</code>}
        >
          <ProjectLinks />
          <UpdateStatus status={update?.status} />
        </SettingsIdentity>
        {update?.status.type === 'error' && (
          <UpdateError
            failure={update.status}
            version={version}
            onOpenNetwork={() => onOpenSection('network')}
          />
        )}
      </SettingsGroup>

      <SettingsGroup label={t('settings.about.gettingStarted')}>
        <SettingsRow title={t('settings.about.gettingStarted')}>
          <Button size="sm" variant="ghost" onClick={() => onOpenOnboarding()}>
            {t('onboarding.reopen')}
          </Button>
        </SettingsRow>
      </SettingsGroup>

      <Changelog
        releases={RELEASE_NOTES}
        currentVersion={version}
        availableRelease={update?.availableRelease}
      />
      <DiagnosticsGroup />
      <UsageDataGroup />
      <Acknowledgements />
    </>
  )
}

function ProjectLinks() {
  // An entry without a URL yields an empty array, which flatMap flattens away, so a build that
  // sets only the website shows one icon.
  const links = ABOUT_LINKS.flatMap(({ url, title, icon }) =>
    url ? (
      <IconLink key={title} url={url} label={t(title)} tooltip={t(title)} placement="bottom">
        {icon}
      </IconLink>
    ) : (
      []
    ),
  )
  // Without this, a build with no links would leave an empty navigation landmark with a label on
  // the page.
  if (links.length === 0) return null
  return (
    <nav className="about-links" aria-label={t('settings.about.projectLinks')}>
      {links}
    </nav>
  )
}
