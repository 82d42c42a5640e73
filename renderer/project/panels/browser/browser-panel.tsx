import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { useStore } from 'zustand'
import type { BrowserBridge, BrowserMenuLabels, BrowserTabState } from '#shared/desktop/bridge.ts'
import { t } from '../../../i18n/translate.ts'
import { isCommandKey } from '../../../ui/behavior/key-presses.ts'
import { ExternalLinkIcon, GlobeIcon, RefreshIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Alert, EmptyState } from '../../../ui/kit/messages.tsx'
import { LoadingState } from '../../../ui/kit/waiting.tsx'
import { panelLabel } from '../../../widgets/panel-layout/panels.ts'
import { browserErrorKind, hostOf } from './addresses.ts'
import './browser-panel.css'
import { BrowserStore, type OpenRequest } from './browser-store.ts'
import { BrowserToolbar, openInSystemBrowser } from './browser-toolbar.tsx'
import { NativePage } from './native-page.tsx'
import { BrowserNewTabPage } from './new-tab-page.tsx'
import { PageScreen } from './page-screen.tsx'
import { TabStrip } from './tab-strip.tsx'
import './texts.ts'
import { useDownloadToasts } from './use-download-toasts.ts'

interface BrowserPanelProps {
  bridge: BrowserBridge
  projectId: string
  visible: boolean
  pluginsRevision: number
  /** Addresses that the window wants opened here. */
  requests: OpenRequest[]
  onOpened: (request: OpenRequest) => void
}

export function BrowserPanel({
  bridge,
  projectId,
  visible,
  pluginsRevision,
  requests,
  onOpened,
}: BrowserPanelProps) {
  const [browser] = useState(() => new BrowserStore(bridge, projectId))
  const { browser: state, settings, note, clearing } = useStore(browser.store)
  const address = useRef<HTMLInputElement>(null)
  const tab = state?.tabs.find(({ id }) => id === state.active)

  useEffect(() => browser.request(requests, onOpened), [browser, requests, onOpened])
  useEffect(() => browser.attach(browserMenuLabels()), [browser])
  useEffect(
    () =>
      bridge.onCommand((id, command) => {
        if (id === projectId && command === 'focus-address') focusAddress(address.current)
        if (id === projectId && command === 'new-tab') void openBlankTab(browser, address.current)
      }),
    [bridge, browser, projectId],
  )
  useDownloadToasts(bridge.screen)
  const isBlank = state !== undefined && !tab?.url // also without any tab
  useEffect(() => {
    // The closed tab's page had the focus.
    if (isBlank && visible && document.activeElement === document.body) focusAddress(address.current)
  }, [tab?.id, isBlank, visible])

  const onKeyDown = (event: KeyboardEvent) => {
    const key = event.key.toLowerCase()
    if (!isCommandKey(event.nativeEvent) || !['l', 't', 'w'].includes(key)) return
    event.preventDefault()
    if (key === 'l') focusAddress(address.current)
    else if (key === 't') void openBlankTab(browser, address.current)
    else if (tab) browser.act('close', tab.id)
  }

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- shortcuts for the controls inside
    <section className="browser-panel" aria-label={panelLabel('browser')} onKeyDown={onKeyDown}>
      <TabStrip
        browser={browser}
        state={state}
        onNewTab={() => void openBlankTab(browser, address.current)}
      />
      <BrowserToolbar
        browser={browser}
        tab={tab}
        engine={settings?.searchEngine ?? 'bing'}
        addressRef={address}
      />
      {note && <Alert tone="danger">{note}</Alert>}
      {clearing === 'done' && <Alert tone="success">{t('browser.clearDataDone')}</Alert>}
      <div className="browser-page-area">
        {!state && !note && <LoadingState />}
        {tab?.error ? (
          <ErrorPage tab={tab} error={tab.error} onRetry={() => browser.act('reload', tab.id)} />
        ) : !tab?.url ? (
          tab &&
          settings && (
            <BrowserNewTabPage
              browser={browser}
              settings={settings}
              visible={visible}
              pluginsRevision={pluginsRevision}
            />
          )
        ) : bridge.screen ? (
          <PageScreen
            key={tab.id}
            browser={browser}
            screen={bridge.screen}
            tabId={tab.id}
            visible={visible}
          />
        ) : (
          <NativePage browser={browser} visible={visible} />
        )}
      </div>
    </section>
  )
}

function ErrorPage({
  tab: { url },
  error,
  onRetry,
}: {
  tab: BrowserTabState
  error: string
  onRetry: () => void
}) {
  return (
    <EmptyState
      fill
      icon={<GlobeIcon size="lg" />}
      title={t(`browser.failure.${browserErrorKind(error)}`)}
      description={
        <>
          {hostOf(url)}
          <span className="browser-error-text" title={url}>
            {error}
          </span>
        </>
      }
      action={
        <>
          <Button variant="primary" icon={<RefreshIcon size="sm" />} onClick={onRetry}>
            {t('browser.tryAgain')}
          </Button>
          {url && (
            <Button icon={<ExternalLinkIcon size="sm" />} onClick={() => openInSystemBrowser(url)}>
              {t('browser.openExternal')}
            </Button>
          )}
        </>
      }
    />
  )
}

function browserMenuLabels(): BrowserMenuLabels {
  return {
    openLinkInNewTab: t('browser.menu.openLinkInNewTab'),
    copyLink: t('browser.menu.copyLink'),
    back: t('browser.back'),
    forward: t('browser.forward'),
    reload: t('browser.reload'),
    inspect: t('browser.menu.inspect'),
  }
}

async function openBlankTab(browser: BrowserStore, address: HTMLInputElement | null) {
  await browser.open()
  requestAnimationFrame(() => focusAddress(address))
}

function focusAddress(address: HTMLInputElement | null) {
  address?.focus()
  address?.select()
}
