import type { PluginMcpTestResult } from '#shared/plugins/plugin-views.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { Disclosure } from '../../ui/kit/folding.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import './setting-texts.ts'
import '../providers/texts.ts'

export function McpTestResult({ status, toolCount, missingSettings = [], message }: PluginMcpTestResult) {
  const title = {
    connected: t('pluginControls.connectedTools', { count: toolCount }),
    'needs-auth': t('pluginControls.authorizationRequired'),
    failed: t('providers.status.failed'),
  }[status]
  const fields = missingSettings.join(currentLanguage === 'zh-CN' ? '、' : ', ')
  return (
    <Alert tone={status === 'connected' ? 'success' : 'warning'} title={title}>
      {fields && t('pluginControls.fillInSettings', { fields })}
      {!fields && message && (
        // After a success this is the server's whole description of itself.
        <Disclosure summary={t('common.details')} defaultOpen={status !== 'connected'}>
          <pre>{message}</pre>
        </Disclosure>
      )}
    </Alert>
  )
}
