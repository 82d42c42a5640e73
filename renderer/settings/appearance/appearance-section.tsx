/*
 * Lets the user choose the appearance, the palette or a plugin's theme, the zoom and the chat
 * font. There is no save button: a choice is stored at once through the appearance modules, and
 * local state then moves the selection. Appearance and zoom can also change from outside this
 * page, so they are followed with `useSyncExternalStore`; palette, theme and font are read from
 * storage when their component mounts.
 */
import { useState, useSyncExternalStore, type ReactNode } from 'react'
import { listPluginThemes } from '../../client/requests/plugins.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import {
  APPEARANCES,
  readAppearance,
  readChatFont,
  saveAppearance,
  saveChatFont,
} from '../../ui/appearance/appearance.ts'
import {
  PALETTES,
  readPalette,
  readPluginTheme,
  savePalette,
  savePluginTheme,
} from '../../ui/appearance/color-theme.ts'
import { ThemePreview, ThemePreviewPair } from '../../ui/appearance/theme-preview.tsx'
import { currentZoom, saveZoom, ZOOM_CHOICES } from '../../ui/appearance/zoom.ts'
import { isMacPlatform } from '../../ui/behavior/key-presses.ts'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { RadioButtons } from '../../ui/kit/radio-buttons.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { SettingsGroup, SettingsRow } from '../parts/settings-layout.tsx'
import './appearance-section.css'
import './texts.ts'

export function AppearanceSection() {
  // The command palette switches the appearance too, and so does the system; both show on the root element.
  const shown = useSyncExternalStore(onRootAppearance, rootAppearance)
  // Pairs the saved choice with the root appearance at the time it was read. The two differ in
  // kind: the choice can be 'system', while `shown` is the light or dark that results.
  const [choice, setChoice] = useState(() => ({ appearance: readAppearance(), shown }))
  // Setting state while rendering makes React render again at once, before the old selection
  // reaches the screen. If the command palette turns light into dark, `shown` no longer equals
  // `choice.shown` and the saved choice is read anew; the new pair holds the current `shown`,
  // which ends the repetition.
  if (choice.shown !== shown) setChoice({ appearance: readAppearance(), shown })
  // One state for both, because a palette and a plugin theme exclude each other and must change in
  // a single step.
  const [colors, setColors] = useState(() => ({ palette: readPalette(), theme: readPluginTheme() }))
  // Empty while the themes load or if they can't be read; the built-in palettes are offered
  // regardless.
  const pluginThemes = useRead(['plugin-themes'], () => listPluginThemes()).data ?? []
  return (
    <>
      <SettingsGroup title={t('settings.appearance.theme')} bare>
        <RadioButtons label={t('settings.appearance.theme')} className="theme-tiles">
          {APPEARANCES.map((appearance) => (
            <ThemeTile
              key={appearance}
              label={t(`settings.appearance.${appearance}`)}
              selected={appearance === choice.appearance}
              onSelect={() => {
                saveAppearance(appearance)
                // The root is read after the save, so a change that the save made there is already
                // part of the pair.
                setChoice({ appearance, shown: rootAppearance() })
              }}
            >
              {appearance === 'system' ? (
                <ThemePreviewPair {...colors} />
              ) : (
                <ThemePreview appearance={appearance} {...colors} />
              )}
            </ThemeTile>
          ))}
        </RadioButtons>
      </SettingsGroup>

      <SettingsGroup
        title={t('settings.appearance.palette')}
        description={t('settings.appearance.paletteHint')}
        bare
      >
        <RadioButtons label={t('settings.appearance.palette')} className="theme-tiles">
          {PALETTES.map((palette) => (
            <ThemeTile
              key={palette}
              label={t(`settings.appearance.palettes.${palette}`)}
              description={t(`settings.appearance.palettes.${palette}Hint`)}
              selected={!colors.theme && palette === colors.palette}
              onSelect={() => {
                savePalette(palette)
                // The theme has to be cleared, since a palette tile counts as selected only when
                // there is none.
                setColors({ palette, theme: undefined })
              }}
            >
              <ThemePreview appearance={shown} palette={palette} />
            </ThemeTile>
          ))}
          {pluginThemes.map((theme) => (
            <ThemeTile
              key={theme.id}
              label={theme.title}
              description={t('settings.appearance.pluginTheme', { plugin: theme.plugin })}
              selected={theme.id === colors.theme?.id}
              onSelect={() => {
                savePluginTheme(theme)
                // Plugin themes are previewed on the neutral palette, so that is the palette kept
                // beside them. The neutral tile is still not marked, because `theme` is set.
                setColors({ palette: 'neutral', theme })
              }}
            >
              <ThemePreview appearance={shown} palette="neutral" theme={theme} />
            </ThemeTile>
          ))}
        </RadioButtons>
      </SettingsGroup>

      <SettingsGroup title={t('settings.appearance.display')}>
        <ZoomRow />
        <ChatFontRow />
      </SettingsGroup>
    </>
  )
}

/**
 * A missing attribute or any value other than 'dark' counts as light. Returning a plain string
 * lets React compare snapshots by value.
 */
function rootAppearance() {
  return document.documentElement.dataset.appearance === 'dark' ? 'dark' : 'light'
}

/**
 * Defined outside the component so that it stays the same function; React would otherwise
 * unsubscribe and subscribe again after each render. Only the one attribute is observed, and the
 * returned function ends the observation.
 */
function onRootAppearance(listener: () => void) {
  const observer = new MutationObserver(listener)
  observer.observe(document.documentElement, { attributeFilter: ['data-appearance'] })
  return () => observer.disconnect()
}

interface ThemeTileProps {
  label: string
  description?: string
  selected: boolean
  onSelect: () => void
  /** The preview. */
  children: ReactNode
}

/**
 * A plain button has no checked state, so the role and `aria-checked` tell assistive technology
 * which tile is chosen.
 */
function ThemeTile({ label, description, selected, onSelect, children }: ThemeTileProps) {
  return (
    <button
      type="button"
      role="radio"
      className={classes('theme-tile', selected && 'is-selected')}
      aria-checked={selected}
      onClick={onSelect}
    >
      {children}
      <strong>{label}</strong>
      {description && <small>{description}</small>}
    </button>
  )
}

/** Only in the desktop shell: a browser zooms by itself. */
function ZoomRow() {
  // Undefined means that there is no zoom to control here, and the row is left out.
  const zoom = useSyncExternalStore(onResize, currentZoom)
  if (zoom === undefined) return null

  const percent = (factor: number) => `${Math.round(factor * 100)}%`
  // The current zoom may lie between the choices, yet the select needs an option with exactly its
  // value. A choice with the same rounded label gives way to it: at 1.104, a choice of 1.1 would
  // also read 110%, so 1.1 is dropped and 1.104 takes its place. The options are sorted afterwards
  // because `zoom` is appended at the end.
  const factors = [...ZOOM_CHOICES.filter((factor) => percent(factor) !== percent(zoom)), zoom]
  const keys = isMacPlatform() ? { zoomIn: '⌘+', zoomOut: '⌘−' } : { zoomIn: 'Ctrl+=', zoomOut: 'Ctrl+−' }
  return (
    <SettingsRow title={t('settings.appearance.zoom')} description={t('settings.appearance.zoomHint', keys)}>
      <Select
        size="sm"
        label={t('settings.appearance.zoom')}
        value={String(zoom)}
        options={factors
          .toSorted((a, b) => a - b)
          .map((factor) => ({ value: String(factor), label: percent(factor) }))}
        onChange={(factor) => saveZoom(Number(factor))}
      />
    </SettingsRow>
  )
}

/** Every change of the zoom resizes the page, whether it came from here or from the shell's menu. */
function onResize(listener: () => void) {
  window.addEventListener('resize', listener)
  return () => window.removeEventListener('resize', listener)
}

function ChatFontRow() {
  // The reader is passed uncalled, so React runs it for the first render only.
  const [font, setFont] = useState(readChatFont)
  return (
    <SettingsRow
      title={t('settings.appearance.chatFont')}
      description={
        <span className={classes('font-sample', font === 'serif' && 'is-serif')}>
          {t('settings.appearance.chatFontSample')}
        </span>
      }
    >
      <SegmentedControl
        size="sm"
        label={t('settings.appearance.chatFont')}
        value={font}
        options={[
          { value: 'sans', label: t('settings.appearance.fontDefault') },
          { value: 'serif', label: t('settings.appearance.fontSerif') },
        ]}
        onChange={(next) => {
          saveChatFont(next)
          // Redraws the sample sentence above in the chosen font.
          setFont(next)
        }}
      />
    </SettingsRow>
  )
}
