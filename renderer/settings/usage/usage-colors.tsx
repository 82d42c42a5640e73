/*
 * Defines the colours that the usage section can take, remembers the chosen one in local storage
 * and draws the swatches to pick from. The table is the single source: the type, the accepted
 * stored names and the order of the swatches all derive from it. The picker keeps no state and
 * stores nothing; it reports a choice, and its parent acts on it.
 */
import type { CSSProperties } from 'react'
import { t } from '../../i18n/translate.ts'
import { readStored, writeStored } from '../../local-storage.ts'
import { classes } from '../../ui/kit/classes.ts'
import { RadioButtons } from '../../ui/kit/radio-buttons.tsx'
import './texts.ts'

/** `page` tints the section; `dark` and `light` are the accent of the card, which is drawn without the page's tokens. */
export const USAGE_COLORS = {
  blue: { page: 'var(--color-accent)', dark: '#4C8DFF', light: '#2563EB' },
  green: { page: '#22A55B', dark: '#3FCF7A', light: '#1F9D55' },
  orange: { page: '#F07A1A', dark: '#FF9A3D', light: '#EA6C0C' },
  purple: { page: '#8B5CF6', dark: '#A68BFF', light: '#7C4DEB' },
  pink: { page: '#E5488A', dark: '#FF6FA8', light: '#DB2F77' },
  mono: { page: 'var(--color-text)', dark: '#EDF1FC', light: '#11151D' },
}
export type UsageColor = keyof typeof USAGE_COLORS

const NAMES = Object.keys(USAGE_COLORS) as UsageColor[]
const USAGE_COLOR_KEY = 'brivalto:usage-color'

/**
 * A stored name counts only if the table has it, so a missing, damaged or dropped one gives blue.
 */
export function readUsageColor(): UsageColor {
  const stored = readStored(USAGE_COLOR_KEY)
  return NAMES.find((name) => name === stored) ?? 'blue'
}

export function writeUsageColor(color: UsageColor) {
  writeStored(USAGE_COLOR_KEY, color)
}

interface UsageColorPickerProps {
  color: UsageColor
  /** Of the card. Each swatch has the colour that the card gets. */
  look: 'dark' | 'light'
  onChoose: (color: UsageColor) => void
}

/**
 * Only the current swatch has tabIndex 0, so Tab stops at the group once. The cast is needed
 * because CSSProperties does not know custom properties.
 */
export function UsageColorPicker({ color, look, onChoose }: UsageColorPickerProps) {
  return (
    <RadioButtons label={t('usage.color.label')} className="usage-colors">
      {NAMES.map((name) => (
        <button
          key={name}
          type="button"
          role="radio"
          className={classes('usage-color', name === color && 'is-current')}
          style={{ '--usage-swatch': USAGE_COLORS[name][look] } as CSSProperties}
          aria-checked={name === color}
          aria-label={t(`usage.color.${name}`)}
          title={t(`usage.color.${name}`)}
          tabIndex={name === color ? 0 : -1}
          onClick={() => onChoose(name)}
        />
      ))}
    </RadioButtons>
  )
}
