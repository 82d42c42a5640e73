import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { DockLayout } from '../../ui/dock/dock-layout.tsx'
import { DockMount } from '../../ui/dock/dock-mount.tsx'
import { createDockViewNodes, disposeDockViewNodes } from '../../ui/dock/dock-nodes.ts'
import { DockToolbarItem, DockToolbarProvider } from '../../ui/dock/dock-toolbar.tsx'
import { movePanel } from '../../ui/dock/panel-layout.ts'
import {
  ChatIcon,
  CodeIcon,
  GalleryIcon,
  GamepadIcon,
  PlugIcon,
  RefreshIcon,
} from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { defaultDockLayout } from '../../widgets/panel-layout/layout-presets.ts'

const PANELS = [
  { id: 'chat', title: 'Chat', heading: 'Lantern and fog', icon: <ChatIcon size="sm" /> },
  { id: 'game', title: 'Game', icon: <GamepadIcon size="sm" /> },
  { id: 'code', title: 'Code', icon: <CodeIcon size="sm" /> },
  { id: 'assets', title: 'Assets', icon: <GalleryIcon size="sm" /> },
  { id: 'maker/board:board', title: 'Board', source: 'Board games', icon: <PlugIcon size="sm" /> },
]
const LAYOUT = defaultDockLayout('default', ['chat', 'game', 'code', 'assets'])
const TOOLS = ['Point at something in the game', 'Play by agent', 'Reload']

/** Panels as in a project's window. */
export function DockSample() {
  const [layout, setLayout] = useState(() => movePanel(LAYOUT, 'assets', 'right'))
  const [nodes] = useState(() => new Map(PANELS.map(({ id }) => [id, createDockViewNodes()])))
  useEffect(() => () => [...nodes.values()].forEach(disposeDockViewNodes), [nodes])
  return (
    <section className="kit-dock">
      <DockLayout
        layout={layout}
        onChange={setLayout}
        onReset={() => setLayout(LAYOUT)}
        empty={<p>No panel</p>}
        panels={PANELS.map((panel) => ({ ...panel, content: <DockMount nodes={nodes.get(panel.id)!} /> }))}
      />
      {PANELS.map(({ id, title }) => {
        const { body, toolbar } = nodes.get(id)!
        return [
          createPortal(<input aria-label={`Note in ${title}`} placeholder={title} />, body, `${id}-body`),
          id === 'game' &&
            createPortal(
              <DockToolbarProvider element={toolbar}>
                {TOOLS.map((label) => (
                  <DockToolbarItem key={label} id={label} menu={[{ label }]}>
                    <IconButton size="sm" label={label}>
                      <RefreshIcon size="sm" />
                    </IconButton>
                  </DockToolbarItem>
                ))}
              </DockToolbarProvider>,
              toolbar,
              `${id}-toolbar`,
            ),
        ]
      })}
    </section>
  )
}
