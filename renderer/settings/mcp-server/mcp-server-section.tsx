/*
 * Lets the person allow outside agents to connect, and shows what to copy to set one up. One read
 * brings the switch, the launcher, the skill folder and the recent clients together, and saving
 * the switch replaces them with the answer. The parts under the switch follow from that state:
 * setup lines need both the switch and a launcher, and recent clients need the switch and at least
 * one entry.
 */
import type { ExternalAgentSettings } from '#shared/mcp/api.ts'
import type { LauncherCommand } from '#shared/mcp/external-mcp.ts'
import { getExternalAgentSettings, saveExternalAgentSettings } from '../../client/requests/settings.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { CodeBlock } from '../../ui/kit/code-block.tsx'
import {
  SettingsError,
  SettingsGroup,
  SettingsLoading,
  SettingsNote,
  SettingsReadError,
} from '../parts/settings-layout.tsx'
import { SwitchRow } from '../parts/switch-row.tsx'
import { addCommandLine } from './command-lines.ts'
import { RecentMcpClients } from './recent-clients.tsx'
import './mcp-server-section.css'
import './texts.ts'

export function McpServerSection() {
  const { data: settings, error, set } = useRead(['external-agents'], getExternalAgentSettings)
  const saving = useAction()
  // Only the first read can fill the page with an error or the loading sign. Once there are
  // settings, a later failure appears below the switch and the rest stays usable.
  if (!settings)
    return error ? (
      <SettingsReadError error={error} />
    ) : (
      <SettingsLoading label={t('externalAgents.loading')} />
    )

  // The launcher can be missing even when access is on. A note then explains that the desktop
  // application is needed, in place of the setup lines.
  const { enabled, launcher, skillDirectory, recent } = settings
  return (
    <>
      <SettingsGroup label={t('externalAgents.title')}>
        <SwitchRow
          title={t('externalAgents.title')}
          description={t('externalAgents.description')}
          checked={enabled}
          disabled={saving.busy}
          onChange={(next) => saving.run(async () => set(await saveExternalAgentSettings(next)))}
        />
      </SettingsGroup>
      <SettingsError error={saving.error} />
      <SettingsReadError error={error} />
      {enabled && !launcher && <SettingsNote>{t('externalAgents.desktopOnly')}</SettingsNote>}
      {enabled && launcher && <McpServerLaunchers launcher={launcher} skillDirectory={skillDirectory} />}
      {enabled && recent.length > 0 && <RecentMcpClients clients={recent} />}
    </>
  )
}

interface McpServerLaunchersProps extends Pick<ExternalAgentSettings, 'skillDirectory'> {
  /**
   * Required here, so the caller checks that there is one before drawing this part.
   */
  launcher: LauncherCommand
}

/** What the person copies into their agent's terminal or settings. */
function McpServerLaunchers({ launcher, skillDirectory }: McpServerLaunchersProps) {
  const { command, args, env } = launcher
  // One NAME=value line for each variable: `{ AS_NODE: '1' }` becomes `AS_NODE=1`.
  const variables = Object.entries(env).map(([name, value]) => `${name}=${value}`)
  // Takes a text key, not a finished text, and puts the shared heading before it, as in "Other
  // agents · Command".
  const other = (part: string) => `${t('externalAgents.otherClients')} · ${t(part)}`
  // The first two blocks are whole command lines, quoted for a terminal. The others give the raw
  // parts for a settings form, with no quoting, so arguments stand one to a line: joined by
  // spaces, one that contains a space couldn't be told from two.
  return (
    <SettingsGroup
      bare
      className="mcp-server-launchers"
      title={t('externalAgents.manual')}
      description={t('externalAgents.manualHint')}
    >
      <CodeBlock title="Claude Code" code={addCommandLine('claude-code', launcher)} />
      <CodeBlock title="Codex" code={addCommandLine('codex', launcher)} />
      <CodeBlock title={other('externalAgents.otherClientsCommand')} code={command} />
      {args.length > 0 && (
        <CodeBlock title={other('externalAgents.otherClientsArguments')} code={args.join('\n')} />
      )}
      {variables.length > 0 && (
        <CodeBlock title={other('externalAgents.otherClientsEnvironment')} code={variables.join('\n')} />
      )}
      {skillDirectory && <CodeBlock title={t('externalAgents.skill')} code={skillDirectory} />}
    </SettingsGroup>
  )
}
