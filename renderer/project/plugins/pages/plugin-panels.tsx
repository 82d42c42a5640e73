import { Fragment, useState } from 'react'
import { createPortal } from 'react-dom'
import { PROJECT_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import type { PluginCommandView } from '#shared/plugins/plugin-views.ts'
import { t } from '../../../i18n/translate.ts'
import { ErrorBoundary } from '../../../ui/behavior/error-boundary.tsx'
import { DockToolbarProvider } from '../../../ui/dock/dock-toolbar.tsx'
import { findPanelArea } from '../../../ui/dock/panel-layout.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { usePluginCommands } from '../../../widgets/plugins/plugin-commands.ts'
import { PluginToolbar } from '../../../widgets/plugins/plugin-toolbar.tsx'
import type { PanelNodes } from '../../layout/panel-nodes.ts'
import type { PanelLayoutControls } from '../../layout/use-panel-layout.ts'
import { useProjectWindow, useWindowState } from '../../window/use-project-window.ts'
import { MakeSharedButton } from './make-shared-button.tsx'
import { PluginFrame } from './plugin-frame.tsx'
import { pluginPages } from './plugin-page.ts'
import './texts.ts'

interface PluginPanelsProps {
  layout: PanelLayoutControls
  nodes: PanelNodes
}

/** Fills the plugins' panels. A page loads when the layout first places its panel, and lives on while that is closed. */
export function PluginPanels({ layout, nodes }: PluginPanelsProps) {
  const [placed, setPlaced] = useState<ReadonlySet<string>>(new Set())
  const added = [...layout.pluginPanels.keys()].filter(
    (key) => !placed.has(key) && findPanelArea(layout.layout, key),
  )
  if (added.length > 0) setPlaced(new Set([...placed, ...added]))

  const panels = [...layout.pluginPanels].filter(([key]) => placed.has(key))
  return (
    <>
      {panels.map(([key, panel]) => {
        const { body, toolbar } = nodes.of(key)
        return (
          <Fragment key={key}>
            {createPortal(
              <ErrorBoundary label={panel.title} resetKey={panel.url}>
                <PluginFrame key={panel.url} panel={panel} visible={layout.visible.has(key)} />
              </ErrorBoundary>,
              body,
            )}
            {createPortal(
              <DockToolbarProvider element={toolbar}>
                <PluginPanelToolbar plugin={panel.plugin} />
              </DockToolbarProvider>,
              toolbar,
            )}
          </Fragment>
        )
      })}
      <PluginQuestion />
    </>
  )
}

/** Every panel of a plugin shows all its toolbar commands, and every page of it hears how one went. */
function PluginPanelToolbar({ plugin }: { plugin: string }) {
  const projectWindow = useProjectWindow()
  const { commands, run } = usePluginCommands('panel.toolbar')
  const runAndTell = async (command: PluginCommandView) => {
    const outcome = await run(command)
    for (const page of pluginPages(projectWindow).values()) page.tellCommandRan(command.id, outcome)
  }
  return (
    <>
      {plugin.startsWith(`${PROJECT_PUBLISHER}/`) && <MakeSharedButton plugin={plugin} />}
      <PluginToolbar commands={commands.filter((command) => command.plugin === plugin)} onRun={runAndTell} />
    </>
  )
}

/** It names the plugin, so that a page can't pass its question off as the application's. */
function PluginQuestion() {
  const question = useWindowState((state) => state.pluginQuestion)
  if (!question) return null
  const { plugin, request, answer } = question
  return (
    <Dialog
      open
      size="sm"
      title={request.title}
      description={t('pluginCommands.askedBy', { plugin })}
      onClose={() => answer(false)}
      footer={
        <>
          <Button onClick={() => answer(false)}>{t('common.cancel')}</Button>
          <Button variant="primary" onClick={() => answer(true)}>
            {request.confirmLabel ?? t('pluginCommands.confirm')}
          </Button>
        </>
      }
    >
      {request.message && <p className="plugin-question-message">{request.message}</p>}
    </Dialog>
  )
}
