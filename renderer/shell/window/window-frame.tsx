import { createContext, useEffect, useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import type { DesktopBridge } from '#shared/desktop/bridge.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'
import './window.css'

/**
 * A native modal dialog would cover the window's buttons, so it registers its element here and they are portalled into
 * it.
 */
export const WindowControlsHostContext = createContext<((host: HTMLElement | null) => void) | undefined>(
  undefined,
)

/** Draws the window's frame where the shell leaves that to the page. */
export function DesktopWindowFrame({ children }: { children: ReactNode }) {
  const [host, setHost] = useState<HTMLElement | null>(null)
  const bridge = desktopBridge()
  if (bridge?.platform !== 'win32' || !bridge.windowControls) return children
  return (
    <div className="desktop-window-frame">
      <div className="desktop-window-content">
        <WindowControlsHostContext value={setHost}>{children}</WindowControlsHostContext>
      </div>
      <WindowControls host={host} controls={bridge.windowControls} />
    </div>
  )
}

interface WindowControlsProps {
  host: HTMLElement | null
  controls: NonNullable<DesktopBridge['windowControls']>
}

export function WindowControls({ host, controls }: WindowControlsProps) {
  const [maximized, setMaximized] = useState(false)
  useEffect(() => {
    const accept = (state: { maximized: boolean }) => setMaximized(state.maximized)
    void controls.state().then(accept, () => {})
    return controls.onState(accept)
  }, [controls])

  const buttons = [
    { name: 'minimize', shape: 'M0 5.5h10', press: () => controls.minimize() },
    {
      name: maximized ? 'restore' : 'maximize',
      shape: maximized ? 'M.5 2.5h7v7h-7zM2.5 2.5v-2h7v7h-2' : 'M.5.5h9v9h-9z',
      press: () => controls.toggleMaximize(),
    },
    { name: 'close', shape: 'M0 0l10 10M10 0L0 10', press: () => controls.close() },
  ]
  const row = (
    <div className="window-controls" data-above-modals>
      {buttons.map(({ name, shape, press }) => {
        const label = t(`windowControls.${name}`)
        return (
          <button
            key={name}
            type="button"
            className={`is-${name}`}
            aria-label={label}
            title={label}
            onClick={() => void press().catch(() => {})}
          >
            <svg width="10" height="10" viewBox="0 0 10 10" fill="none" stroke="currentColor" aria-hidden>
              <path d={shape} />
            </svg>
          </button>
        )
      })}
    </div>
  )
  // Outside the root element, which is inert while a dialog is open.
  return createPortal(row, host ?? document.body)
}
