/*
 * Draws the marks beside a plugin's name: the official seal and a row of text badges. Callers pass
 * a list in which false and undefined entries are skipped, so a condition can be written in place,
 * as in `isBeta && 'beta'`. One table gives each mark its label and tone, and its keys are also
 * the type of the marks that callers may pass.
 */
import { t } from '../../../i18n/translate.ts'
import { Badge } from '../../../ui/kit/marks.tsx'
import './catalog.css'
import { isOfficialPlugin } from './plugin-facts.ts'
import './texts.ts'

/**
 * "development" and "development-error" share a label and differ only in tone.
 */
const PLUGIN_BADGE_MARKS = {
  beta: { label: 'plugins.beta', tone: 'outline' },
  installed: { label: 'plugins.installed', tone: 'outline' },
  'every-project': { label: 'plugins.scopeEveryProjectShort', tone: 'outline' },
  waiting: { label: 'plugins.waitsForConsent', tone: 'danger' },
  development: { label: 'plugins.inDevelopment', tone: 'outline' },
  'development-error': { label: 'plugins.inDevelopment', tone: 'danger' },
  off: { label: 'common.disabled', tone: 'outline' },
  update: { label: 'pluginStore.updateAvailable', tone: 'outline' },
  stopped: { label: 'pluginLog.stoppedBadge', tone: 'danger' },
  blocked: { label: 'pluginStore.blockedBadge', tone: 'danger' },
} as const
export type PluginBadgeMark = keyof typeof PLUGIN_BADGE_MARKS

interface PluginBadgesProps {
  official?: boolean
  /**
   * Shown in this order. A mark also serves as the React key, so it should appear once.
   */
  marks: readonly (PluginBadgeMark | false | undefined)[]
}

export function PluginBadges({ official = false, marks }: PluginBadgesProps) {
  return (
    <>
      {official && <PluginOfficialMark />}
      {marks.map(
        (mark) =>
          mark && (
            <Badge key={mark} tone={PLUGIN_BADGE_MARKS[mark].tone}>
              {t(PLUGIN_BADGE_MARKS[mark].label)}
            </Badge>
          ),
      )}
    </>
  )
}

interface PluginCatalogBadgesProps {
  plugin: { id: string; beta?: boolean }
  installed?: boolean
  /**
   * On a card the seal and the beta mark are left out, so "installed" is the only mark that can
   * show.
   */
  card?: boolean
}

export function PluginCatalogBadges({ plugin, installed = false, card = false }: PluginCatalogBadgesProps) {
  return (
    <PluginBadges
      official={!card && isOfficialPlugin(plugin.id)}
      marks={[!card && plugin.beta && 'beta', installed && 'installed']}
    />
  )
}

/**
 * Drawn in units of the 24 by 24 viewBox below, so the size can change without touching the path.
 */
const SEAL =
  'M8.4 3.3a4 4 0 0 1 7.2 0 4 4 0 0 1 5.1 5.1 4 4 0 0 1 0 7.2 4 4 0 0 1-5.1 5.1 4 4 0 0 1-7.2 0 4 4 0 0 1-5.1-5.1 4 4 0 0 1 0-7.2 4 4 0 0 1 5.1-5.1Z'

export function PluginOfficialMark() {
  return (
    <svg className="plugin-official-mark" width={14} height={14} viewBox="0 0 24 24" role="img">
      <title>{t('plugins.official')}</title>
      <path d={SEAL} fill="currentColor" />
      <path d="m8 12.3 2.8 2.7 5.2-5.6" fill="none" stroke="var(--color-on-accent)" strokeWidth={2.4} />
    </svg>
  )
}
