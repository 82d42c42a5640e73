/*
 * Shows the full page of one listed plugin: header with the Get button, screenshots, what it adds,
 * what it asks for, and a column of facts. The page reads everything from the `ListedPlugin` it is
 * given, apart from the screenshots, whose pictures are fetched through a hook by source and path.
 * Getting the plugin and searching for a keyword are handed back to the caller. Facts without a
 * value are dropped one by one, so a sparse listing gives a shorter page and no empty rows.
 */
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import { currentLanguage } from '../../../i18n/language.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { formatFileSize } from '../../../widgets/media/assets/asset.ts'
import { PluginCapabilityList } from '../../../widgets/plugins/capabilities.tsx'
import { CatalogPluginTile } from '../../../widgets/plugins/catalog-plugin-tile.tsx'
import { usePluginMarketImages } from '../../../widgets/plugins/market-pictures.ts'
import { plainText } from '../../../widgets/plugins/plain-text.ts'
import { catalogAddsRows, PluginAddsList } from '../catalog/adds.tsx'
import { PluginCatalogBadges } from '../catalog/badges.tsx'
import {
  PluginFact,
  PluginKeywords,
  PluginPageHeader,
  PluginScreenshots,
  PluginSection,
  PublisherLabel,
  RepositoryLink,
} from '../catalog/page-parts.tsx'
import {
  appliesToLabels,
  formatDay,
  knownPluginCategories,
  pluginCategoryLabel,
} from '../catalog/plugin-facts.ts'
import '../catalog/texts.ts'
import './discover.css'
import './texts.ts'

interface PluginCatalogPageProps {
  plugin: ListedPlugin
  /**
   * Locks the button from outside, on top of the page's own check of the app version.
   */
  getDisabled: boolean
  onGet: () => void
  onSearch: (keyword: string) => void
}

/** A plugin that the market lists and that isn't installed. */
export function PluginCatalogPage({ plugin, getDisabled, onGet, onSearch }: PluginCatalogPageProps) {
  const { screenshots = [] } = plugin
  const pictures = usePluginMarketImages(
    'screenshot',
    plugin.source,
    screenshots.map(({ path }) => path),
  )
  // Pictures match `screenshots` by position, so the caption is looked up before the gaps are
  // removed. If the second of three has no picture, the first and third remain, each with its own
  // caption.
  const shots = pictures.flatMap((src, at) => (src ? [{ src, caption: screenshots[at]!.caption }] : []))
  // Kinds with no count give no row, and with no rows at all the whole section is left out.
  const adds = catalogAddsRows(plugin.adds)
  // When `needsApp` equals the listed `version`, Get is disabled and the facts say that a newer
  // app is needed. With any other value the button stays usable and the note just names that
  // version.
  return (
    <article className="plugin-catalog-page">
      <PluginPageHeader
        tile={<CatalogPluginTile plugin={plugin} size={40} />}
        title={plugin.displayName}
        badges={<PluginCatalogBadges plugin={plugin} />}
        description={plugin.description}
      >
        <Button
          variant="primary"
          disabled={getDisabled || plugin.needsApp === plugin.version}
          onClick={onGet}
        >
          {t('pluginCatalog.get')}
        </Button>
      </PluginPageHeader>
      <PluginScreenshots shots={shots} />
      <div className="plugin-catalog-columns">
        <div className="plugin-catalog-main">
          {plugin.longDescription && (
            <p className="plugin-catalog-about">{plainText(plugin.longDescription, 10_000)}</p>
          )}
          {adds.length > 0 && (
            <PluginSection title={t('pluginStore.adds')}>
              <PluginAddsList rows={adds} />
            </PluginSection>
          )}
          <PluginSection title={t('pluginStore.asksFor')}>
            {plugin.asks.length > 0 ? (
              <PluginCapabilityList capabilities={plugin.asks} />
            ) : (
              <p className="plugin-note">{t('pluginCatalog.asksNothing')}</p>
            )}
          </PluginSection>
        </div>
        <PluginSection title={t('pluginCatalog.information')}>
          <ListedFacts plugin={plugin} onSearch={onSearch} />
        </PluginSection>
      </div>
    </article>
  )
}

/**
 * Takes the page's own props, so a click on a keyword reaches the same `onSearch`.
 */
function ListedFacts({ plugin, onSearch }: Pick<PluginCatalogPageProps, 'plugin' | 'onSearch'>) {
  const { keywords = [], version, needsApp, stars, source } = plugin
  // Leaves out the row when the value is undefined or empty. A date that formatDay can't read or a
  // missing star count thus removes its row, while 0 stars still show, because by then the value
  // is the text "0".
  const fact = (key: string, value?: string) => value && <PluginFact term={t(key)}>{value}</PluginFact>
  // Categories and project types must not vanish like that: an empty join falls back to "other"
  // and to the text for every type. URL.parse returns null for an unreadable source instead of
  // throwing, so just that row goes. Stars use the compact form, where 1200 reads "1.2K" in
  // English.
  return (
    <dl className="plugin-facts">
      <PluginFact term={t('pluginCatalog.publisher')}>
        <PublisherLabel plugin={plugin} />
      </PluginFact>
      {fact(
        'pluginCatalog.categoriesLabel',
        knownPluginCategories(plugin).map(pluginCategoryLabel).join(' · ') || pluginCategoryLabel('other'),
      )}
      {keywords.length > 0 && (
        <PluginFact term={t('pluginCatalog.keywords')}>
          <PluginKeywords keywords={keywords} onSearch={onSearch} />
        </PluginFact>
      )}
      {fact(
        'pluginCatalog.worksWith',
        appliesToLabels(plugin.appliesTo).join(' · ') || t('pluginCatalog.everyType'),
      )}
      <PluginFact term={t('plugins.version')}>
        <code>v{version}</code>
        {needsApp && (
          <p className="plugin-note">
            {t(needsApp === version ? 'pluginCatalog.needsNewerApp' : 'pluginCatalog.needsApp', {
              version: needsApp,
            })}
          </p>
        )}
      </PluginFact>
      {fact('pluginCatalog.size', formatFileSize(plugin.size))}
      {fact('pluginCatalog.updated', formatDay(plugin.publishedAt))}
      {fact('pluginCatalog.firstPublished', formatDay(plugin.createdAt))}
      {fact('pluginCatalog.starsShort', stars?.toLocaleString(currentLanguage, { notation: 'compact' }))}
      {fact('pluginMarketSettings.listedBy', source && URL.parse(source)?.host)}
      <PluginFact term={t('plugins.repository')}>
        <RepositoryLink url={plugin.repository} />
        <p className="plugin-note">
          {t(plugin.sourceVerified ? 'plugins.sourceVerified' : 'plugins.sourceUnverified')}
        </p>
      </PluginFact>
    </dl>
  )
}
