/*
 * Renders one sidebar entry as a button, its label shown as text or, in a compact column, as a
 * tooltip. `rest` is spread last, so a caller's `title` or ARIA attributes replace the ones set
 * here.
 */
import type { ComponentProps, ReactNode } from 'react'
import { classes } from '../../ui/kit/classes.ts'
import { Tooltip } from '../../ui/overlays/tooltip.tsx'

interface SidebarItemProps extends ComponentProps<'button'> {
  icon: ReactNode
  label: string
  /** In a column of icons the label is a tooltip. */
  compact: boolean
  active?: boolean
  /** A mark after the label. */
  trailing?: ReactNode
}

export function SidebarItem({
  icon,
  label,
  compact,
  active = false,
  trailing,
  className,
  ...rest
}: SidebarItemProps) {
  const item = (
    <button
      type="button"
      className={classes('sidebar-item', active && 'is-active', className)}
      aria-current={active ? 'page' : undefined}
      aria-label={compact ? label : undefined}
      title={compact ? undefined : label}
      {...rest}
    >
      {icon}
      <span>{label}</span>
      {trailing}
    </button>
  )
  // The compact button has no native `title`, so only one hint appears.
  if (!compact) return item
  return (
    <Tooltip content={label} placement="right">
      {item}
    </Tooltip>
  )
}
