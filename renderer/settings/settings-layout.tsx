/*
 * Lays out settings: a group is a titled section with a card, a row puts text beside a control,
 * and a note is a paragraph below or between them. None of them holds state, and a part that isn't
 * passed leaves no empty element for it.
 */
import type { ReactNode } from 'react'
import { classes } from '../ui/kit/classes.ts'
import './settings-layout.css'

interface SettingsGroupProps {
  title?: ReactNode
  description?: ReactNode
  actions?: ReactNode
  /** Its name, where the title is no text. */
  label?: string
  /** Without a card around the content. */
  bare?: boolean
  className?: string
  children: ReactNode
}

/** Settings that belong together, on one card. */
export function SettingsGroup({
  title,
  description,
  actions,
  label = typeof title === 'string' ? title : undefined,
  bare = false,
  className,
  children,
}: SettingsGroupProps) {
  // The label defaults to the title only if that is a string, since aria-label can't take
  // elements. One of title, description and actions is enough for the header to appear.
  return (
    <section className={classes('settings-group', className)} aria-label={label}>
      {(title || description || actions) && (
        <header>
          <div>
            {title && <h2>{title}</h2>}
            {description && <p>{description}</p>}
          </div>
          {actions}
        </header>
      )}
      {bare ? children : <div className="settings-card">{children}</div>}
    </section>
  )
}

interface SettingsRowProps {
  title: ReactNode
  description?: ReactNode
  icon?: ReactNode
  className?: string
  /** The control. */
  children?: ReactNode
}

/**
 * The icon is placed as it is, without a wrapper, so it must bring its own size.
 */
export function SettingsRow({ title, description, icon, className, children }: SettingsRowProps) {
  return (
    <div className={classes('settings-row', className)}>
      {icon}
      <div className="settings-row-text">
        <strong>{title}</strong>
        {description && <span>{description}</span>}
      </div>
      {children && <div className="settings-row-control">{children}</div>}
    </div>
  )
}

interface SettingsNoteProps {
  tone?: 'neutral' | 'danger'
  children: ReactNode
}

/**
 * A danger note has the alert role, so that screen readers announce it when it appears. A neutral
 * one is plain text.
 */
export function SettingsNote({ tone = 'neutral', children }: SettingsNoteProps) {
  return (
    <p className={`settings-note is-${tone}`} role={tone === 'danger' ? 'alert' : undefined}>
      {children}
    </p>
  )
}
