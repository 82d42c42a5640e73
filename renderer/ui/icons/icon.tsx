import type { LucideIcon } from 'lucide-react'
import { createElement, type CSSProperties, type SVGProps } from 'react'
import { classes } from '../kit/classes.ts'

export const ICON_SIZES = { xs: 12, sm: 14, md: 16, lg: 20 }
export type IconSize = keyof typeof ICON_SIZES | number

export interface IconProps extends Omit<SVGProps<SVGSVGElement>, 'ref'> {
  size?: IconSize
  /** Says what the icon means where no text does. Without it the icon is decoration. */
  alt?: string
}
export type Icon = (props: IconProps) => React.ReactNode

export function iconPixelSize(size: IconSize = 'md'): number {
  return typeof size === 'number' ? size : ICON_SIZES[size]
}

/** In units of the 24-unit grid. It keeps small icons as strong on screen as large ones. */
export function iconStrokeWidth(pixels: number): number {
  return Number(Math.max(1.5, 30 / pixels).toFixed(3))
}

/** Puts an icon of the icon set on the kit's size scale. */
export function withIconSize(SetIcon: LucideIcon): Icon {
  const SizedIcon: Icon & { displayName?: string } = ({ alt, ...props }) => (
    <SetIcon {...iconAttributes({ alt, ...props })}>{alt && <title>{alt}</title>}</SetIcon>
  )
  SizedIcon.displayName = SetIcon.displayName
  return SizedIcon
}

type Shape = [element: 'path' | 'circle', attributes: SVGProps<SVGElement>]

/** An outline icon of our own, on the icon set's grid of 24 units. */
export function createIcon(name: string, shapes: Shape[], extraClass?: string): Icon {
  const OwnIcon: Icon & { displayName?: string } = ({ alt, className, ...props }) => (
    <svg
      viewBox="0 0 24 24"
      {...iconAttributes({ alt, className: classes(`icon-${name}`, extraClass, className), ...props })}
    >
      {alt && <title>{alt}</title>}
      {shapes.map(([element, attributes], at) => createElement(element, { key: at, ...attributes }))}
    </svg>
  )
  OwnIcon.displayName = name
  return OwnIcon
}

function iconAttributes({ size, alt, color, strokeWidth, className, style, ...rest }: IconProps) {
  const pixels = iconPixelSize(size)
  const label = alt || rest['aria-label']
  return {
    className: classes('icon', className),
    style: {
      '--icon-size': `${pixels}px`,
      '--icon-stroke': strokeWidth ?? iconStrokeWidth(pixels),
      ...(color && { '--icon-color': color }),
      ...style,
    } as CSSProperties,
    role: label ? 'img' : undefined,
    'aria-hidden': label ? undefined : true,
    ...rest,
  }
}
