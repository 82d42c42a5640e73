import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { useHeldFocus } from '../behavior/use-held-focus.ts'
import { classes } from './classes.ts'

/**
 * A button without a look. While it has the focus, `disabled` only makes it do nothing: a button that is switched off
 * for the time of its work would otherwise drop the focus to the page.
 */
export function PlainButton({ type = 'button', onClick, onKeyDown, ...rest }: ComponentProps<'button'>) {
  const { isHeld, attributes } = useHeldFocus(rest)
  return (
    <button
      type={type}
      {...rest}
      {...attributes}
      onClick={isHeld ? ignore : onClick}
      onKeyDown={isHeld ? undefined : onKeyDown}
    />
  )
}

function ignore(event: MouseEvent) {
  event.preventDefault()
  event.stopPropagation()
}

interface ButtonProps extends ComponentProps<'button'> {
  /** One primary button per view, the rest secondary or ghost. */
  variant?: 'primary' | 'secondary' | 'ghost' | 'danger'
  size?: 'sm' | 'md'
  icon?: ReactNode
}

export function Button({
  variant = 'secondary',
  size = 'md',
  icon,
  className,
  children,
  ...rest
}: ButtonProps) {
  return (
    <PlainButton
      className={classes('ui-button', `ui-button-${variant}`, `ui-button-${size}`, className)}
      {...rest}
    >
      {icon && <span className="ui-button-icon">{icon}</span>}
      {children}
    </PlainButton>
  )
}

interface IconButtonProps extends ComponentProps<'button'> {
  label: string
  active?: boolean
  size?: 'sm' | 'md'
}

/** A button without text: the label is its name and its tooltip. */
export function IconButton({ label, active = false, size = 'md', className, ...rest }: IconButtonProps) {
  return (
    <PlainButton
      className={classes('ui-icon-button', `ui-icon-button-${size}`, active && 'is-active', className)}
      aria-label={label}
      aria-pressed={active || undefined}
      title={label}
      {...rest}
    />
  )
}
