import type { PluginSetupSummary } from '#shared/plugins/builder/draft.ts'
import { draftPlugin, NEW_PLUGIN_TITLE } from '#shared/plugins/builder/plugin-setup.ts'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { PluginIcon } from '../../../widgets/plugins/plugin-icon.tsx'
import { sessionTitle } from './workspaces.ts'

/** The icon of a workspace's draft, or a spinner while the agent works on it. */
export function WorkspaceIcon({ session, size }: { session: PluginSetupSummary; size: number }) {
  const { id, icon, title, status } = session
  if (status === 'working') return <Spinner size={size} />
  return (
    <PluginIcon
      plugin={{ id: draftPlugin(id), icon }}
      setupId={id}
      name={title === NEW_PLUGIN_TITLE ? undefined : sessionTitle(session)}
      size={size}
    />
  )
}
