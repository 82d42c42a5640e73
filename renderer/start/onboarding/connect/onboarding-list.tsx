import { useState, type PointerEvent, type ReactNode } from 'react'
import { PlainButton } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'

/** Rows with one highlight that follows the mouse from row to row. */
export function OnboardingList({ children }: { children: ReactNode }) {
  const [row, setRow] = useState<{ top: number; height: number }>()
  const follow = ({ target, pointerType }: PointerEvent) => {
    if (pointerType !== 'mouse') return
    const element = (target as Element).closest<HTMLElement>('.onboarding-row')
    setRow(element ? { top: element.offsetTop, height: element.offsetHeight } : undefined)
  }
  return (
    <div className="onboarding-list" onPointerOver={follow} onPointerLeave={() => setRow(undefined)}>
      <span className={classes('onboarding-highlight', row && 'is-shown')} style={row} aria-hidden />
      {children}
    </div>
  )
}

interface OnboardingRowProps {
  mark: ReactNode
  name: string
  note?: ReactNode
  /** When given, the whole row is a button. */
  onClick?: () => void
  pressed?: boolean
  disabled?: boolean
  /** At the end of the row. */
  children: ReactNode
}

export function OnboardingRow({
  mark,
  name,
  note,
  onClick,
  pressed,
  disabled,
  children,
}: OnboardingRowProps) {
  const text = (
    <>
      <span className="onboarding-mark">{mark}</span>
      <span className="onboarding-row-text">
        <strong>{name}</strong>
        {note && <small>{note}</small>}
      </span>
    </>
  )
  return (
    <div className={classes('onboarding-row', pressed && 'is-selected')}>
      {onClick ? (
        <PlainButton aria-pressed={pressed} disabled={disabled} onClick={onClick}>
          {text}
        </PlainButton>
      ) : (
        <div>{text}</div>
      )}
      {children}
    </div>
  )
}
