import type { ComponentProps, ReactNode } from 'react'
import { classes } from './classes.ts'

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
  type = 'button',
  ...rest
}: ButtonProps) {
  return (
    <button
      type={type}
      className={classes('ui-button', `ui-button-${variant}`, `ui-button-${size}`, className)}
      {...rest}
    >
      {icon && <span className="ui-button-icon">{icon}</span>}
      {children}
    </button>
  )
}

interface IconButtonProps extends ComponentProps<'button'> {
  label: string
  active?: boolean
  size?: 'sm' | 'md'
}

/** A button without text: the label is its name and its tooltip. */
export function IconButton({
  label,
  active = false,
  size = 'md',
  className,
  type = 'button',
  ...rest
}: IconButtonProps) {
  return (
    <button
      type={type}
      className={classes('ui-icon-button', `ui-icon-button-${size}`, active && 'is-active', className)}
      aria-label={label}
      aria-pressed={active || undefined}
      title={label}
      {...rest}
    />
  )
}
