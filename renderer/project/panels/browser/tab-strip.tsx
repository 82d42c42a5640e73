/*
 * Draws the row of browser tabs with a button for opening another, and turns clicks, keys and
 * wheel movement into requests to the browser store. It keeps no tab list of its own: everything
 * is rendered from `state`, requests go out through `browser.act`, and a change shows once a new
 * `state` is passed in. The one thing remembered locally is the address of a tab icon that failed
 * to load.
 */
import { useEffect, useRef, useState, type KeyboardEvent, type WheelEvent } from 'react'
import type { BrowserState, BrowserTabState } from '#shared/desktop/bridge.ts'
import { t } from '../../../i18n/translate.ts'
import { indexAfterKey } from '../../../ui/behavior/arrow-keys.ts'
import { CloseIcon, GlobeIcon, PlusIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { hostOf } from './addresses.ts'
import type { BrowserStore } from './browser-store.ts'
import './texts.ts'

const MIDDLE_BUTTON = 1

interface TabStripProps {
  browser: BrowserStore
  state: BrowserState | undefined
  onNewTab: () => void
}

export function TabStrip({ browser, state, onNewTab }: TabStripProps) {
  // Without a state there are no tabs and no active id, so only the new-tab button is drawn.
  const { tabs = [], active } = state ?? {}
  const list = useRef<HTMLDivElement>(null)
  // Runs on the number of tabs too, because opening or closing a neighbour can push the active tab
  // out of sight while its id stays the same. 'nearest' moves nothing if the tab is already in
  // view.
  useEffect(() => {
    list.current!.querySelector('.is-active')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [active, tabs.length])

  const scrollSideways = ({ deltaX, deltaY, currentTarget }: WheelEvent) => {
    // An ordinary wheel reports only deltaY, which is turned into sideways movement here. A
    // gesture with a deltaX of its own already scrolls the list natively.
    if (deltaX === 0) currentTarget.scrollLeft += deltaY
  }
  const onKeyDown = (event: KeyboardEvent, index: number) => {
    if (event.key === 'Delete') return browser.act('close', tabs[index]!.id)
    const next = indexAfterKey(event, index, tabs.length, { axis: 'horizontal' })
    if (next === undefined) return
    // The tab buttons are rendered in the order of `tabs`, so `next` is a valid index into both.
    // Script can focus a button whose tabIndex is -1, so this needn't wait for the selection to
    // change.
    list.current!.querySelectorAll<HTMLElement>('[role="tab"]')[next]!.focus()
    browser.act('select', tabs[next]!.id)
  }

  return (
    <div className="browser-tabs">
      <div
        ref={list}
        className="browser-tab-list"
        role="tablist"
        aria-label={t('browser.tabs')}
        onWheel={scrollSideways}
      >
        {tabs.map((tab, index) => {
          const label = tab.title || hostOf(tab.url) || t('browser.newTab')
          return (
            <div
              key={tab.id}
              className={classes('browser-tab', tab.id === active && 'is-active')}
              role="presentation"
            >
              <button
                type="button"
                role="tab"
                aria-selected={tab.id === active}
                tabIndex={tab.id === active ? 0 : -1}
                title={tab.url || label}
                onClick={() => browser.act('select', tab.id)}
                onAuxClick={({ button }) => button === MIDDLE_BUTTON && browser.act('close', tab.id)}
                onKeyDown={(event) => onKeyDown(event, index)}
              >
                <TabIcon tab={tab} />
                <span className="browser-label">{label}</span>
              </button>
              {/* A tab list may hold only tabs; from the keyboard, Delete closes one. */}
              <IconButton
                size="sm"
                aria-hidden
                tabIndex={-1}
                label={t('browser.closeTab', { title: label })}
                onClick={() => browser.act('close', tab.id)}
              >
                <CloseIcon size="xs" />
              </IconButton>
            </div>
          )
        })}
      </div>
      <IconButton size="sm" label={t('browser.newTab')} onClick={onNewTab}>
        <PlusIcon size="sm" />
      </IconButton>
    </div>
  )
}

function TabIcon({ tab: { loading, favicon } }: { tab: BrowserTabState }) {
  // Holds the address that failed instead of a flag, so a tab that gets a different favicon tries
  // the new image without any reset.
  const [failed, setFailed] = useState<string>()
  if (loading) return <Spinner size={14} />
  if (!favicon || favicon === failed) return <GlobeIcon size={14} />
  return (
    <img
      src={favicon}
      width={14}
      height={14}
      alt=""
      referrerPolicy="no-referrer"
      onError={() => setFailed(favicon)}
    />
  )
}
