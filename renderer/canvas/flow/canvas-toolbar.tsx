import { Panel, useReactFlow, useViewportStore } from '@xyflow/react'
import type { ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { CursorIcon, HandIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { PopoverMenu, type MenuItem } from '../../ui/overlays/menu.tsx'
import './texts.ts'
import { FIT_PADDING, viewTransition } from './viewport.ts'

export type CanvasTool = 'pointer' | 'pan'

interface CanvasToolbarProps {
  tool: CanvasTool
  onTool: (tool: CanvasTool) => void
  children: ReactNode
}

export function CanvasToolbar({ tool, onTool, children }: CanvasToolbarProps) {
  const toolButton = (name: CanvasTool, label: string, icon: ReactNode) => (
    <IconButton
      label={label}
      active={tool === name}
      aria-pressed={tool === name}
      onClick={() => onTool(name)}
    >
      {icon}
    </IconButton>
  )
  return (
    <Panel position="bottom-center" className="canvas-toolbar">
      {children}
      <span className="canvas-toolbar-separator" />
      {toolButton('pointer', t('editorCanvas.select'), <CursorIcon />)}
      {toolButton('pan', t('editorCanvas.pan'), <HandIcon />)}
      <span className="canvas-toolbar-separator" />
      <ZoomControls />
    </Panel>
  )
}

function ZoomControls() {
  const flow = useReactFlow()
  const percent = useViewportStore(({ transform }) => `${Math.round(transform[2] * 100)}%`)
  const fit = () =>
    flow.getNodes().length === 0
      ? flow.setViewport({ x: 0, y: 0, zoom: 1 }, viewTransition())
      : flow.fitView({ padding: FIT_PADDING, ...viewTransition() })
  const items: MenuItem[] = [
    { label: t('editorCanvas.zoomIn'), onSelect: () => void flow.zoomIn(viewTransition()) },
    { label: t('editorCanvas.zoomOut'), onSelect: () => void flow.zoomOut(viewTransition()) },
    'separator',
    { label: t('editorCanvas.resetZoom'), onSelect: () => void flow.zoomTo(1, viewTransition()) },
    { label: t('editorCanvas.fit'), onSelect: () => void fit() },
  ]
  return (
    <PopoverMenu
      items={items}
      label={t('editorCanvas.zoom')}
      placement="top-end"
      trigger={(trigger) => (
        <Button
          {...trigger}
          variant="ghost"
          className="canvas-zoom-button"
          title={t('editorCanvas.zoom')}
          aria-label={`${t('editorCanvas.zoom')} ${percent}`}
        >
          {percent}
        </Button>
      )}
    />
  )
}
