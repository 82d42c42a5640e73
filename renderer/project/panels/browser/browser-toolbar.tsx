/*
 * Draws the bar above a browser tab: history buttons, reload or stop, the address field, and a
 * button that opens the page in the system browser. The field shows the tab's URL until the person
 * types; the draft then takes its place until it is submitted, dropped with Escape, or outdated by
 * a change of tab or URL. Commands go to the store with the tab's id, and their results come back
 * through the `tab` prop.
 */
import { useState, type KeyboardEvent, type RefObject, type SubmitEvent } from 'react'
import type { BrowserTabState } from '#shared/desktop/bridge.ts'
import { browserAddress, type SearchEngine } from '#shared/game/browser.ts'
import { t } from '../../../i18n/translate.ts'
import { isComposingKey } from '../../../ui/behavior/key-presses.ts'
import {
  ArrowLeftIcon,
  ArrowRightIcon,
  CloseIcon,
  ExternalLinkIcon,
  GlobeIcon,
  RefreshIcon,
  SearchIcon,
} from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { TextInput } from '../../../ui/kit/fields.tsx'
import type { BrowserStore } from './browser-store.ts'
import './texts.ts'

interface BrowserToolbarProps {
  browser: BrowserStore
  tab: BrowserTabState | undefined
  engine: SearchEngine
  addressRef: RefObject<HTMLInputElement | null>
}

export function BrowserToolbar({ browser, tab, engine, addressRef }: BrowserToolbarProps) {
  // Without a tab these defaults apply, so the empty `url` and the false flags disable the
  // buttons.
  const { id = '', url = '', loading = false, canGoBack = false, canGoForward = false } = tab ?? {}
  // The draft remembers the tab and URL it was typed over, so it can't show up over another page.
  const [typed, setTyped] = useState<{ text: string; place: string }>()
  const place = `${id} ${url}`
  // Setting state during render makes React render again before it shows this pass. The check is
  // false once the draft is gone, so this can't loop. Example: a draft typed in tab 1 is dropped
  // when tab 2 is selected, and the field shows the URL of tab 2.
  if (typed && typed.place !== place) setTyped(undefined)
  const text = typed?.text ?? url

  const leave = () => {
    setTyped(undefined)
    addressRef.current!.blur()
  }
  const submit = (event: SubmitEvent<HTMLFormElement>) => {
    event.preventDefault()
    browser.navigate(browserAddress(text, engine))
    leave()
    // The focus moves to the page's key field, so typing goes on in the page. The new tab page has
    // no such field, hence the optional call.
    event.currentTarget.closest('section')!.querySelector<HTMLElement>('.browser-screen-keys')?.focus()
  }
  // Escape during text composition belongs to the input method, so the draft stays then.
  const onKeyDown = (event: KeyboardEvent) => event.key === 'Escape' && !isComposingKey(event) && leave()
  const reloadOrStop = loading ? 'stop' : 'reload'

  return (
    <div className="browser-toolbar">
      <IconButton
        size="sm"
        label={t('browser.back')}
        disabled={!canGoBack}
        onClick={() => browser.act('back', id)}
      >
        <ArrowLeftIcon size="sm" />
      </IconButton>
      <IconButton
        size="sm"
        label={t('browser.forward')}
        disabled={!canGoForward}
        onClick={() => browser.act('forward', id)}
      >
        <ArrowRightIcon size="sm" />
      </IconButton>
      <IconButton
        size="sm"
        label={t(`browser.${reloadOrStop}`)}
        disabled={!url}
        onClick={() => browser.act(reloadOrStop, id)}
      >
        {loading ? <CloseIcon size="sm" /> : <RefreshIcon size="sm" />}
      </IconButton>
      <form className="browser-address" onSubmit={submit}>
        <TextInput
          ref={addressRef}
          size="sm"
          value={text}
          aria-label={t('browser.address')}
          placeholder={t('browser.addressPlaceholder')}
          spellCheck={false}
          autoComplete="off"
          prefix={url ? <GlobeIcon size="sm" /> : <SearchIcon size="sm" />}
          onFocus={({ target }) => target.select()}
          onChange={({ target }) => setTyped({ text: target.value, place })}
          onKeyDown={onKeyDown}
        />
      </form>
      <IconButton
        size="sm"
        label={t('browser.openExternal')}
        disabled={!url}
        onClick={() => openInSystemBrowser(url)}
      >
        <ExternalLinkIcon size="sm" />
      </IconButton>
      {loading && <span className="browser-progress" role="progressbar" aria-label={t('common.loading')} />}
    </div>
  )
}

/** The shell hands the address of a new window to the person's browser. The bridge would do that for HTTPS alone. */
export function openInSystemBrowser(url: string) {
  window.open(url, '_blank', 'noopener,noreferrer')
}
