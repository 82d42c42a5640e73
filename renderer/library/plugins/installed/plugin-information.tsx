import type { NpmOrigin, PluginOrigin } from '#shared/plugins/market/sources.ts'
import { PLUGIN_NPM_REGISTRIES } from '#shared/plugins/plugin-sources.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { breakablePluginId, PluginFact, PluginKeywords, RepositoryLink } from '../catalog/page-parts.tsx'
import { appliesToLabels, pluginCategoryLabel } from '../catalog/plugin-facts.ts'
import { ExternalLink } from './external-link.tsx'
import { isAddedByHand, type PluginVersionGroup } from './installed-plugins.ts'
import { GITHUB_ADDRESS, newerVersionNeedsApp } from './update-rules.ts'
import type { Installed } from './use-installed.tsx'
import '../catalog/texts.ts'
import './texts.ts'

interface PluginInformationProps {
  installed: Installed
  group: PluginVersionGroup
  onSearch: (keyword: string) => void
}

/** Where a plugin came from, what it suits, and its versions. */
export function PluginInformation({
  installed,
  group: { plugin, versions },
  onSearch,
}: PluginInformationProps) {
  const { id, origin, homepage, categories = [], keywords = [], appliesTo = [] } = plugin
  const needsApp = newerVersionNeedsApp(plugin, installed.market)
  return (
    <section className="plugin-section installed-information">
      <h2>{t('pluginCatalog.information')}</h2>
      <dl>
        <PluginFact term={t('plugins.source')}>
          {plugin.bundled || plugin.preinstalled ? t('plugins.includedWithBrivalto') : breakablePluginId(id)}
        </PluginFact>
        {categories.length > 0 && (
          <PluginFact term={t('pluginCatalog.categoriesLabel')}>
            {categories.map(pluginCategoryLabel).join(' · ')}
          </PluginFact>
        )}
        {keywords.length > 0 && (
          <PluginFact term={t('pluginCatalog.keywords')}>
            <PluginKeywords keywords={keywords} onSearch={onSearch} />
          </PluginFact>
        )}
        {appliesTo.length > 0 && (
          <PluginFact term={t('pluginCatalog.worksWith')}>
            {appliesToLabels(appliesTo).join(' · ')}
          </PluginFact>
        )}
        {origin && <OriginFact origin={origin} />}
        {homepage && (
          <PluginFact term={t('pluginStore.homepage')}>
            <ExternalLink href={homepage}>{URL.parse(homepage)?.host}</ExternalLink>
          </PluginFact>
        )}
        <PluginFact term={t(versions.length > 1 ? 'pluginStore.versions' : 'plugins.version')}>
          {versions.map((each) => (
            <div key={each.version} className="installed-line">
              <code>v{each.version}</code>
              {versions.length > 1 && !each.bundled && (
                <Button
                  size="sm"
                  variant="ghost"
                  disabled={installed.busy}
                  onClick={() => installed.askToUninstall(each)}
                >
                  {t('pluginStore.uninstall')}
                </Button>
              )}
            </div>
          ))}
          {needsApp && <p className="installed-note">{t('pluginCatalog.needsApp', { version: needsApp })}</p>}
        </PluginFact>
      </dl>
      {origin?.type === 'npm' && !continuesOnGitHub(origin) && (
        <p className="installed-note">{t('pluginStore.npmNoUpdates')}</p>
      )}
      {isAddedByHand(plugin) && (
        <>
          <p className="installed-note">{t('pluginStore.localUpdateHint')}</p>
          <Button size="sm" disabled={installed.busy} onClick={() => installed.openAddDialog({})}>
            {t('pluginStore.addAgain')}
          </Button>
        </>
      )}
    </section>
  )
}

function OriginFact({ origin }: { origin: PluginOrigin }) {
  if (origin.type === 'github') {
    return (
      <PluginFact term={t('plugins.repository')}>
        <RepositoryLink url={GITHUB_ADDRESS + origin.repository} />
      </PluginFact>
    )
  }
  if (origin.type === 'development') {
    return (
      <PluginFact term={t('pluginStore.developmentFolder')}>
        <code title={t('pluginStore.developmentHint')}>{origin.folder}</code>
      </PluginFact>
    )
  }
  const page = `https://www.npmjs.com/package/${origin.package}/v/${origin.version}`
  return (
    <PluginFact term={t('pluginStore.npmPackage')}>
      {origin.registry === 'npmjs' ? (
        <ExternalLink href={page}>{origin.package}</ExternalLink>
      ) : (
        origin.package
      )}
    </PluginFact>
  )
}

function continuesOnGitHub(origin: NpmOrigin) {
  return (
    origin.package.startsWith('@brivalto/') && PLUGIN_NPM_REGISTRIES.some((name) => name === origin.registry)
  )
}
