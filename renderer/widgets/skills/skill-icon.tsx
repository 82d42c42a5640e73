import type { ReactNode } from 'react'
import { SkillIcon as SkillGlyph } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'
import './skill-icon.css'

interface SkillIconProps {
  large?: boolean
  /** In place of the glyph. */
  icon?: ReactNode
}

export function SkillIcon({ large = false, icon }: SkillIconProps) {
  return (
    <span className={classes('skill-icon', large && 'is-large')} aria-hidden>
      {icon ?? <SkillGlyph size={large ? 'lg' : 'sm'} />}
    </span>
  )
}
