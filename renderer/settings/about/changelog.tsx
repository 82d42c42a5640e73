import { t } from '../../i18n/translate.ts'
import { Collapsible } from '../../ui/kit/folding.tsx'
import { MarkdownContent } from '../../ui/markdown/markdown-content.tsx'
import { BUILD_LINKS } from '../parts/build-links.ts'
import { SettingsGroup } from '../parts/settings-layout.tsx'
import { changelogEntries, type ChangelogEntry, type ChangelogSource } from './changelog-entries.ts'
import './texts.ts'

export function Changelog(source: ChangelogSource) {
  const { shown, openVersion, hasMore } = changelogEntries(source)
  return (
    <SettingsGroup
      className="about-changelog"
      title={t('settings.about.changelog')}
      actions={
        hasMore &&
        BUILD_LINKS.releases && (
          <a
            className="ui-button ui-button-ghost ui-button-sm"
            href={BUILD_LINKS.releases}
            target="_blank"
            rel="noreferrer"
          >
            {t('settings.about.allReleases')}
          </a>
        )
      }
    >
      {shown.map((entry) => (
        // The open version is part of the key, so that an update found meanwhile opens and the others close.
        <Collapsible
          key={`${entry.version} ${openVersion}`}
          title={`v${entry.version}`}
          meta={entry.date && <time dateTime={entry.date}>{entry.date}</time>}
          defaultOpen={entry.version === openVersion}
        >
          <ReleaseNotes {...entry} />
        </Collapsible>
      ))}
    </SettingsGroup>
  )
}

function ReleaseNotes({ version, notes }: ChangelogEntry) {
  if (notes) return <MarkdownContent className="settings-changelog settings-changelog-content" text={notes} />
  return (
    <p className="settings-changelog settings-changelog-empty">
      {t('settings.about.notesUnavailable')}{' '}
      {BUILD_LINKS.releases && (
        <a
          href={`${BUILD_LINKS.releases}/tag/v${encodeURIComponent(version)}`}
          target="_blank"
          rel="noreferrer"
        >
          {t('settings.about.viewRelease')}
        </a>
      )}
    </p>
  )
}
