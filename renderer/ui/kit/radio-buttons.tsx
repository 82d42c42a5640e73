import type { KeyboardEvent, ReactNode } from 'react'
import { moveFocusByKey } from '../behavior/arrow-keys.ts'

interface RadioButtonsProps {
  label: string
  className?: string
  /** Buttons with the role "radio". */
  children: ReactNode
}

/** A radio group of buttons that draw themselves, such as tiles or swatches. The arrow keys choose. */
export function RadioButtons({ label, className, children }: RadioButtonsProps) {
  const chooseByKey = (event: KeyboardEvent<HTMLElement>) => {
    const radios = event.currentTarget.querySelectorAll<HTMLElement>('[role="radio"]:enabled')
    const next = moveFocusByKey(event, radios, { axis: 'both', wrap: true })
    if (next !== undefined) radios[next]?.click()
  }
  return (
    <div className={className} role="radiogroup" aria-label={label} tabIndex={-1} onKeyDown={chooseByKey}>
      {children}
    </div>
  )
}
