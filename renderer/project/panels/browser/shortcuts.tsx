/*
 * Shows the shortcut tiles of the new tab page: the person's own, which can be added, moved and
 * removed, and those of plugins, which can be hidden and restored. Neither list is kept in local
 * state. Changes go out through `onChange` as a partial settings object, and the new list comes
 * back as props. Where a change moves or removes the focused control, the update is flushed first,
 * and the focus is then put on a sensible element of the new DOM.
 */
import { useRef, useState, type ComponentProps, type ReactNode, type SubmitEvent } from 'react'
import { flushSync } from 'react-dom'
import { isBrowserUrl } from '#shared/core/browser-url.ts'
import type { BrowserSettings, BrowserShortcut } from '#shared/game/api.ts'
import {
  BROWSER_MAX_HIDDEN_PLUGIN_SHORTCUTS,
  BROWSER_MAX_SHORTCUTS,
  browserAddress,
  type SearchEngine,
} from '#shared/game/browser.ts'
import type { PluginBrowserShortcut } from '#shared/plugins/plugin-views.ts'
import { t } from '../../../i18n/translate.ts'
import {
  ArrowLeftIcon,
  ArrowRightIcon,
  CloseIcon,
  EditIcon,
  EyeIcon,
  PlusIcon,
} from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { TextInput } from '../../../ui/kit/fields.tsx'
import './texts.ts'

interface ShortcutsProps {
  settings: BrowserSettings
  onOpen: (url: string) => void
  onChange: (change: Partial<BrowserSettings>) => void
}

export function OwnShortcuts({ settings: { shortcuts, searchEngine }, onOpen, onChange }: ShortcutsProps) {
  const list = useRef<HTMLUListElement>(null)
  // Undefined means plain viewing. The tools on the tiles show in both modes, while the tile for
  // adding gives way to the form in 'adding'.
  const [mode, setMode] = useState<'editing' | 'adding'>()
  // Swaps a shortcut with its neighbour. In [A, B, C], index 0 with offset 1 gives [B, B, C] after
  // the first `with` and [B, A, C] after the second. The arrows at both ends are disabled, so
  // `target` stays inside the list.
  const move = (index: number, offset: -1 | 1) => {
    const target = index + offset
    // The focus code below reads the DOM, so the new order must be rendered before it runs.
    flushSync(() =>
      onChange({ shortcuts: shortcuts.with(index, shortcuts[target]!).with(target, shortcuts[index]!) }),
    )
    // Relies on the order of the buttons in a list item: the tile, then left, then right. Items
    // are keyed by index, so the elements stay put and the focus has to follow the shortcut to its
    // new place.
    const [tile, left, right] = list.current!.children[target]!.querySelectorAll('button')
    // Pressing the same arrow again moves the shortcut further. At the end of the list that arrow
    // is disabled and can't take the focus, so the tile gets it.
    const arrow = offset < 0 ? left! : right!
    ;(arrow.disabled ? tile! : arrow).focus()
  }
  const add = (shortcut: BrowserShortcut) => {
    onChange({ shortcuts: [...shortcuts, shortcut] })
    // Back to editing, which closes the form and offers the tile for adding again while there is
    // room.
    setMode('editing')
  }

  return (
    <section>
      <header>
        <h3>{t('browser.shortcuts')}</h3>
        <Button
          variant="ghost"
          size="sm"
          icon={!mode && <EditIcon size="sm" />}
          onClick={() => setMode(mode ? undefined : 'editing')}
        >
          {mode ? t('browser.doneEditing') : t('browser.editShortcuts')}
        </Button>
      </header>
      <ul ref={list} className="browser-tiles">
        {shortcuts.map(({ title, url }, index) => (
          <li key={index}>
            <Tile name={title} title={url} onClick={() => onOpen(url)} />
            {mode && (
              <div className="browser-tile-tools">
                <IconButton
                  size="sm"
                  label={t('browser.moveShortcutLeft', { title })}
                  disabled={index === 0}
                  onClick={() => move(index, -1)}
                >
                  <ArrowLeftIcon size="xs" />
                </IconButton>
                <IconButton
                  size="sm"
                  label={t('browser.moveShortcutRight', { title })}
                  disabled={index === shortcuts.length - 1}
                  onClick={() => move(index, 1)}
                >
                  <ArrowRightIcon size="xs" />
                </IconButton>
                <IconButton
                  size="sm"
                  label={t('browser.removeShortcut', { title })}
                  onClick={() => onChange({ shortcuts: shortcuts.toSpliced(index, 1) })}
                >
                  <CloseIcon size="xs" />
                </IconButton>
              </div>
            )}
          </li>
        ))}
        {mode === 'editing' && shortcuts.length < BROWSER_MAX_SHORTCUTS && (
          <li>
            <Tile name={t('browser.addShortcut')} mark={<PlusIcon />} onClick={() => setMode('adding')} />
          </li>
        )}
      </ul>
      {mode === 'adding' && (
        <ShortcutForm engine={searchEngine} onAdd={add} onCancel={() => setMode('editing')} />
      )}
    </section>
  )
}

interface ShortcutFormProps {
  engine: SearchEngine
  onAdd: (shortcut: BrowserShortcut) => void
  onCancel: () => void
}

function ShortcutForm({ engine, onAdd, onCancel }: ShortcutFormProps) {
  const [title, setTitle] = useState('')
  const [address, setAddress] = useState('')
  const url = browserAddress(address, engine)
  // Needs a title that isn't blank and an address that forms a browser URL. Whitespace inside the
  // address is refused, since such text can't be a plain address: ' example.com ' passes this test
  // after trimming, 'two words' doesn't.
  const isValid = title.trim() !== '' && !/\s/.test(address.trim()) && isBrowserUrl(url)
  // Doesn't check `isValid` again: a disabled submit button also stops submission by Enter.
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    onAdd({ title: title.trim(), url })
  }
  return (
    <form className="browser-shortcut-form" onSubmit={submit}>
      <TextInput
        ref={focusOnMount}
        aria-label={t('browser.shortcutTitle')}
        placeholder={t('browser.shortcutTitle')}
        value={title}
        onChange={({ target }) => setTitle(target.value)}
      />
      <TextInput
        aria-label={t('browser.shortcutUrl')}
        placeholder="example.com"
        spellCheck={false}
        value={address}
        onChange={({ target }) => setAddress(target.value)}
      />
      <Button type="submit" variant="primary" disabled={!isValid}>
        {t('common.add')}
      </Button>
      <Button onClick={onCancel}>{t('common.cancel')}</Button>
    </form>
  )
}

/**
 * Defined outside the component so that its identity never changes. React would call an inline ref
 * function again after each render, and typing in the address field would throw the focus back to
 * the title. On unmount it gets null.
 */
function focusOnMount(input: HTMLInputElement | null) {
  input?.focus()
}

export function PluginShortcuts({
  shortcuts,
  settings,
  onOpen,
  onChange,
}: ShortcutsProps & { shortcuts: PluginBrowserShortcut[] }) {
  const section = useRef<HTMLElement>(null)
  const hiddenKeys = settings.hiddenPluginShortcuts
  // The plugin is part of the key, so two plugins offering the same URL are hidden separately.
  // These keys are stored in the settings; with another format, the stored ones would no longer
  // match.
  const keyed = shortcuts.map((shortcut) => ({ ...shortcut, key: `${shortcut.plugin} ${shortcut.url}` }))
  // `Object.groupBy` leaves out a group without members, hence the empty defaults.
  const { shown = [], hidden = [] } = Object.groupBy(keyed, ({ key }) =>
    hiddenKeys.includes(key) ? 'hidden' : 'shown',
  )
  // Counts the stored keys, including those that match none of the current shortcuts, so the limit
  // can be reached with fewer hidden tiles on screen.
  const isFull = hiddenKeys.length >= BROWSER_MAX_HIDDEN_PLUGIN_SHORTCUTS
  // Hiding or restoring removes the button that was pressed, so the focus goes to the element
  // `focused` selects: the summary after hiding, the restored tile after restoring. The flush
  // makes sure that it exists by then.
  const change = (hiddenPluginShortcuts: string[], focused: string) => {
    flushSync(() => onChange({ hiddenPluginShortcuts }))
    section.current!.querySelector<HTMLElement>(focused)?.focus()
  }

  return (
    <section ref={section}>
      <h3>{t('browser.fromPlugins')}</h3>
      <ul className="browser-tiles">
        {shown.map(({ key, title, url, pluginTitle }) => (
          <li key={key}>
            <Tile name={title} title={`${url} · ${pluginTitle}`} data-key={key} onClick={() => onOpen(url)} />
            <IconButton
              size="sm"
              className="browser-tile-hide"
              label={t('browser.hidePluginShortcut', { title })}
              disabled={isFull}
              {...(isFull && {
                title: t('browser.hiddenShortcutsLimit', { count: BROWSER_MAX_HIDDEN_PLUGIN_SHORTCUTS }),
              })}
              onClick={() => change([...hiddenKeys, key], 'summary')}
            >
              <CloseIcon size="xs" />
            </IconButton>
          </li>
        ))}
      </ul>
      {hidden.length > 0 && (
        <details>
          <summary>{t('browser.showHiddenShortcuts', { count: hidden.length })}</summary>
          <ul className="browser-tiles">
            {hidden.map(({ key, title }) => (
              <li key={key}>
                <Tile
                  name={title}
                  mark={<EyeIcon />}
                  aria-label={t('browser.restoreShortcut', { title })}
                  onClick={() =>
                    change(
                      hiddenKeys.filter((other) => other !== key),
                      `[data-key="${CSS.escape(key)}"]`,
                    )
                  }
                />
              </li>
            ))}
          </ul>
        </details>
      )}
    </section>
  )
}

/**
 * Without a `mark` the tile shows the first character of its name in upper case, so 'docs' gets
 * 'D'. The `u` flag keeps an emoji whole instead of cutting it in half, and an empty name leaves
 * the mark empty. Remaining props go to the button after the defaults.
 */
function Tile({ name, mark, ...button }: ComponentProps<'button'> & { name: string; mark?: ReactNode }) {
  return (
    <button type="button" className="browser-tile" {...button}>
      <span className="browser-tile-mark" aria-hidden>
        {mark ?? /./u.exec(name)?.[0].toUpperCase()}
      </span>
      <span className="browser-label">{name}</span>
    </button>
  )
}
