import { useState } from 'react'
import type {
  InstalledPluginView,
  PluginMcpServerView,
  PluginMcpTestResult,
} from '#shared/plugins/plugin-views.ts'
import { testPluginMcpServer } from '../../../../client/requests/plugin-store.ts'
import { useAction } from '../../../../client/use-action.ts'
import { t } from '../../../../i18n/translate.ts'
import { Button } from '../../../../ui/kit/button.tsx'
import { Alert } from '../../../../ui/kit/messages.tsx'
import { McpTestResult } from '../../../../widgets/plugins/mcp-test-result.tsx'
import { ExternalLink } from '../external-link.tsx'
import '../../../../widgets/plugins/setting-texts.ts'
import './texts.ts'

export function PluginMcpServicesSection({
  plugin,
  enabled,
}: {
  plugin: InstalledPluginView
  enabled: boolean
}) {
  if (!plugin.mcpServers?.length) return null
  return (
    <section className="plugin-section">
      <h2>{t('pluginControls.mcpServices')}</h2>
      {!enabled && <p className="installed-note">{t('pluginControls.enableStatus')}</p>}
      {plugin.mcpServers.map((server) => (
        <PluginMcpServerTest
          key={`${server.id} ${server.url} ${plugin.revision}`}
          pluginId={plugin.id}
          server={server}
          enabled={enabled}
        />
      ))}
    </section>
  )
}

interface PluginMcpServerTestProps {
  pluginId: string
  server: PluginMcpServerView
  enabled: boolean
}

function PluginMcpServerTest({ pluginId, server, enabled }: PluginMcpServerTestProps) {
  const testing = useAction()
  const [result, setResult] = useState<PluginMcpTestResult>()
  const test = async () => {
    setResult(undefined)
    setResult(await testPluginMcpServer(pluginId, server.id))
  }
  return (
    <div className="installed-card">
      <strong>{server.title}</strong>
      {server.url && <code>{server.url}</code>}
      {server.setup && <p className="installed-note">{server.setup}</p>}
      <div className="installed-line">
        <Button size="sm" disabled={testing.busy || !enabled} onClick={() => testing.run(test)}>
          {t(testing.busy ? 'pluginControls.testing' : 'pluginControls.testConnection')}
        </Button>
        {server.docs && <ExternalLink href={server.docs}>{t('pluginControls.mcpDocs')}</ExternalLink>}
      </div>
      {result && <McpTestResult {...result} />}
      {testing.error && <Alert tone="danger" title={testing.error} />}
    </div>
  )
}
