import type { PluginSettingsView } from '#shared/plugins/plugin-settings.ts'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import { getPluginSettingsStatus, runPluginSettingsAction } from '../../../../client/requests/plugin-store.ts'
import { useAction } from '../../../../client/use-action.ts'
import { useRead } from '../../../../client/use-read.ts'
import { currentLanguage } from '../../../../i18n/language.ts'
import { t } from '../../../../i18n/translate.ts'
import { openExternalLink } from '../../../../settings/parts/external-links.tsx'
import { useCopied } from '../../../../ui/behavior/use-copied.ts'
import { Button } from '../../../../ui/kit/button.tsx'
import { Alert } from '../../../../ui/kit/messages.tsx'
import '../../../../widgets/plugins/setting-texts.ts'
import './texts.ts'

const STATUS_INTERVAL = 2000

interface PluginConnectionSectionProps {
  plugin: InstalledPluginView
  view: PluginSettingsView
  /** The person sees the section. Each read runs the plugin's code, so a hidden one must not poll. */
  active: boolean
  /** The plugin may run. */
  enabled: boolean
  onConfigurationChanged: () => void
}

/** What a running plugin says of itself, and the actions that it offers now. */
export function PluginConnectionSection(props: PluginConnectionSectionProps) {
  const { view, enabled } = props
  const title = t(view.connection ? 'pluginControls.connection' : 'pluginControls.status')
  return (
    <section className="plugin-section" aria-label={title}>
      <h2>{title}</h2>
      {enabled ? (
        <LiveStatus {...props} />
      ) : (
        <p className="installed-note">
          {t(view.connection ? 'pluginControls.enableConnection' : 'pluginControls.enableStatus')}
        </p>
      )}
    </section>
  )
}

function LiveStatus({
  plugin: { id, revision },
  view,
  active,
  onConfigurationChanged,
}: PluginConnectionSectionProps) {
  const action = useAction()
  const { copiedId, failedId, copy } = useCopied()
  const status = useRead(
    ['plugin-settings-status', id, revision],
    async (signal) => {
      const answer = await getPluginSettingsStatus(id, signal)
      if (!signal.aborted) action.clearError()
      return answer
    },
    { enabled: active, interval: action.busy ? undefined : STATUS_INTERVAL },
  )
  const { message, detail, link, code, actions = [] } = status.data ?? {}
  const error = action.error ?? status.error
  const offered = view.actions.filter((candidate) => actions.includes(candidate.id))
  const run = (command: string) =>
    action.run(async () => {
      if (status.data) status.set(status.data) // drops a read under way
      const answer = await runPluginSettingsAction(id, command)
      if (answer.configurationChanged) onConfigurationChanged()
      status.set(answer)
      if (answer.link && answer.link.url !== link?.url) await openExternalLink(answer.link.url)
    })
  return (
    <>
      <p role="status">{message ?? (!error && t('pluginControls.loadingConfiguration'))}</p>
      {detail && <p className="installed-note">{detail}</p>}
      {link && (
        <div className="installed-line">
          <Button size="sm" title={link.url} onClick={() => openExternalLink(link.url).catch(action.fail)}>
            {link.title}
          </Button>
          <Expiry at={link.expiresAt} />
        </div>
      )}
      {code && (
        <div className="installed-line">
          <code>{code.text}</code>
          <Button size="sm" onClick={() => copy(code.text)}>
            {t(copiedId === code.text ? 'common.copied' : 'common.copy')}
          </Button>
          <Expiry at={code.expiresAt} />
        </div>
      )}
      {offered.length > 0 && (
        <div className="installed-line">
          {offered.map(({ id: command, title, description }) => (
            <Button
              key={command}
              size="sm"
              title={description}
              disabled={action.busy || error !== undefined}
              onClick={() => run(command)}
            >
              {title}
            </Button>
          ))}
        </div>
      )}
      {error && <Alert tone="danger" title={error} />}
      {code && failedId === code.text && <Alert tone="danger" title={t('common.copyFailed')} />}
    </>
  )
}

function Expiry({ at }: { at: number }) {
  const time = new Date(at).toLocaleTimeString(currentLanguage, { hour: '2-digit', minute: '2-digit' })
  return <small className="installed-note">{t('pluginControls.codeExpires', { time })}</small>
}
