/*
 * Draws what the person should know before adding a plugin: its identity and source, where it will
 * be on, what it asks for, what it adds and which installed versions it touches. All of it comes
 * from the preview that was read earlier, and nothing here makes a request. The helpers below turn
 * the activation and the origin into one line of text each.
 */
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import type { PluginSourcePreview } from '#shared/plugins/market/sources.ts'
import { t } from '../../../i18n/translate.ts'
import { Alert } from '../../../ui/kit/messages.tsx'
import { FullAccessWarning, PluginCapabilityList } from '../../../widgets/plugins/capabilities.tsx'
import { plainText } from '../../../widgets/plugins/plain-text.ts'
import { PluginAddsList, pluginAddsRows } from '../catalog/adds.tsx'
import { PluginFact, PluginSection, RepositoryLink } from '../catalog/page-parts.tsx'
import { isOfficialPlugin } from '../catalog/plugin-facts.ts'
import '../catalog/texts.ts'
import './texts.ts'
import type { Review } from './use-add-plugin.ts'

export function AddPluginReview({ review, listed }: { review: Review; listed?: ListedPlugin }) {
  const { preview } = review
  const { id, version, asks, newAsks, installedVersions } = preview
  const adds = pluginAddsRows(preview.adds)
  // With 1.0.0 and 1.2.0 installed and 1.2.0 under review, this leaves 1.0.0. Both notes then
  // appear: that 1.2.0 is already installed, and that 1.0.0 will be replaced.
  const otherVersions = installedVersions.filter((installed) => installed !== version)
  // `newAsks` has three states: `undefined` gives no note, an empty list says that nothing new is
  // asked for, and a filled one explains the marks. The closing alert also has three cases: none
  // for a listed official plugin, a milder one for other listed plugins, and the warning about
  // unchecked code for everything not listed.
  return (
    <>
      <p className="plugin-add-description">{plainText(preview.description)}</p>
      <dl className="plugin-facts">
        <PluginFact term={t('pluginAdd.plugin')}>
          <code>
            {id} {version}
          </code>
        </PluginFact>
        <PluginFact term={t('pluginAdd.from')}>
          {plainText(pluginSourceLabel(preview, review.folder ?? review.file?.name))}
        </PluginFact>
        {listed && (
          <PluginFact term={t('plugins.repository')}>
            <RepositoryLink url={listed.repository} /> ·{' '}
            {t(listed.sourceVerified ? 'plugins.sourceVerified' : 'plugins.sourceUnverified')}
          </PluginFact>
        )}
      </dl>
      <p className="plugin-note">{whereItIsOn(preview)}</p>
      {asks.length > 0 && (
        <PluginSection title={t('pluginStore.asksFor')}>
          <PluginCapabilityList capabilities={asks} newAsks={newAsks} />
          {newAsks && (
            <p className="plugin-note">
              {t(newAsks.length > 0 ? 'pluginAdd.asksAgain' : 'pluginAdd.asksNothingNew')}
            </p>
          )}
        </PluginSection>
      )}
      <FullAccessWarning asks={asks} />
      {adds.length > 0 && (
        <PluginSection title={t('pluginStore.adds')}>
          <PluginAddsList rows={adds} />
        </PluginSection>
      )}
      {preview.settings && <p className="plugin-note">{t('pluginAdd.settingsAfterAdding')}</p>}
      {preview.origin?.type === 'development' && (
        <p className="plugin-note">{t('pluginAdd.developsFolder')}</p>
      )}
      {installedVersions.includes(version) && <Alert title={t('pluginAdd.alreadyInstalled', { version })} />}
      {otherVersions.length > 0 && (
        <p className="plugin-note">
          {t('pluginAdd.replacesVersions', { versions: otherVersions.join(', ') })}
        </p>
      )}
      {!(listed && isOfficialPlugin(listed.id)) && (
        <Alert>{t(listed ? 'pluginAdd.checkedOnly' : 'pluginAdd.unreviewed')}</Alert>
      )}
    </>
  )
}

function whereItIsOn({ activation, appWide }: PluginSourcePreview) {
  // The string has to be ruled out first, because the next line reads `files`, which only the
  // object form has. Without an activation, `appWide` decides the wording.
  if (activation === 'project') return t('pluginAdd.turnedOnByHand')
  if (activation) return t('pluginAdd.turnedOnByFiles', { files: activation.files.join(', ') })
  return t(appWide ? 'pluginAdd.appliesByItself' : 'pluginAdd.turnedOnEverywhere')
}

/** `localName` is the folder or the file that the package was read from. */
export function pluginSourceLabel(
  { origin }: Pick<PluginSourcePreview, 'origin'>,
  localName?: string,
): string {
  // A release name is preferred. Without one the commit is cut to seven characters, so
  // `0123456789abcdef` shows as `0123456`.
  if (origin?.type === 'github')
    return `github.com/${origin.repository} · ${origin.release ?? origin.commit.slice(0, 7)}`
  if (origin?.type === 'development') return `${origin.folder} · ${t('plugins.inDevelopment')}`
  // Reached for every other origin and for none. An uploaded file shows its name, and a package
  // without a local name falls back to the general label.
  return localName ?? t('pluginAdd.local')
}
