import { useId, type ReactNode } from 'react'
import { reloadReads } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { ArrowLeftIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { useContextMenu, type MenuItem } from '../../ui/overlays/menu.tsx'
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
  return (
    <section className={classes('settings-group', className)} aria-label={label}>
      {(title || description || actions) && (
        <header>
          <div>
            {title && <h2>{title}</h2>}
            {description && <p>{description}</p>}
          </div>
          {actions && <div className="settings-group-actions">{actions}</div>}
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
  /** Makes the whole row clickable. For the keyboard, give it a button with the same action as its control. */
  onClick?: () => void
  /** Opens on a right click. */
  menu?: readonly MenuItem[]
  className?: string
  /** The control. */
  children?: ReactNode
}

export function SettingsRow({
  title,
  description,
  icon,
  onClick,
  menu,
  className,
  children,
}: SettingsRowProps) {
  const contextMenu = useContextMenu(menu ?? [])
  const id = useId()
  return (
    <>
      <div
        role="presentation"
        className={classes('settings-row', onClick && 'is-link', className)}
        onClick={onClick}
        onContextMenu={menu && contextMenu.onContextMenu}
      >
        {icon && <span className="settings-row-icon">{icon}</span>}
        <div className="settings-row-text">
          <strong id={`${id}-title`}>{title}</strong>
          {description && <span id={`${id}-note`}>{description}</span>}
        </div>
        {children && (
          <div
            role="presentation"
            className="settings-row-control"
            onClick={onClick && ((event) => event.stopPropagation())}
          >
            {description ? (
              <div
                role="group"
                className="settings-row-described"
                aria-labelledby={`${id}-title`}
                aria-describedby={`${id}-note`}
              >
                {children}
              </div>
            ) : (
              children
            )}
          </div>
        )}
      </div>
      {menu && contextMenu.menu}
    </>
  )
}

interface SettingsDetailHeaderProps {
  title: ReactNode
  description?: ReactNode
  /** A logo between the back button and the title. */
  mark?: ReactNode
  onBack: () => void
  backLabel: string
  /** Actions. */
  children?: ReactNode
}

/** The heading of a page inside a section, such as one provider's. */
export function SettingsDetailHeader({
  title,
  description,
  mark,
  onBack,
  backLabel,
  children,
}: SettingsDetailHeaderProps) {
  return (
    <header className="settings-detail-head">
      <IconButton size="sm" label={backLabel} onClick={onBack}>
        <ArrowLeftIcon />
      </IconButton>
      {mark && <span className="settings-detail-mark">{mark}</span>}
      <div className="settings-detail-title">
        <h1>{title}</h1>
        {description && <p>{description}</p>}
      </div>
      {children && <div className="settings-detail-actions">{children}</div>}
    </header>
  )
}

interface SettingsIdentityProps {
  picture: ReactNode
  name: string
  detail: ReactNode
  /** Actions. */
  children: ReactNode
}

/** The head of a card that is about someone or something: the account, the application. */
export function SettingsIdentity({ picture, name, detail, children }: SettingsIdentityProps) {
  return (
    <div className="settings-identity">
      {picture}
      <div className="settings-row-text">
        <strong>{name}</strong>
        <span>{detail}</span>
      </div>
      <div className="settings-identity-actions">{children}</div>
    </div>
  )
}

interface SettingsNoteProps {
  tone?: 'neutral' | 'danger' | 'success'
  /** "status" for progress and success. A danger note is an alert by default. */
  role?: 'alert' | 'status'
  /** A tooltip. */
  title?: string
  children: ReactNode
}

export function SettingsNote({
  tone = 'neutral',
  role = tone === 'danger' ? 'alert' : undefined,
  title,
  children,
}: SettingsNoteProps) {
  return (
    <div className={`settings-note is-${tone}`} role={role} title={title}>
      {children}
    </div>
  )
}

/** A danger note, or nothing without an error. */
export function SettingsError({ error }: { error: string | undefined }) {
  return error ? <SettingsNote tone="danger">{error}</SettingsNote> : null
}

/** For what couldn't be read, which may be due to a service that was restarting. */
export function SettingsReadError({ error }: { error: string | undefined }) {
  return error ? (
    <SettingsNote tone="danger">
      <span>{error}</span>
      <Button size="sm" onClick={() => void reloadReads([])}>
        {t('common.retry')}
      </Button>
    </SettingsNote>
  ) : null
}

/** Stands in for content until its first read has answered. Appears late, so that a quick answer doesn't flash it. */
export function SettingsLoading({ label = t('common.loading') }: { label?: string }) {
  return (
    <p className="settings-loading" role="status">
      <span aria-hidden>
        <Spinner size={14} />
      </span>
      {label}
    </p>
  )
}
