import { useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from 'react'
import { moveFocusByKey } from '../behavior/arrow-keys.ts'

interface RadioButtonsProps {
  label: string
  className?: string
  /** Buttons with the role "radio". */
  children: ReactNode
}

/**
 * A radio group of buttons that draw themselves, such as tiles or swatches. Tab comes to the chosen one, and the arrow
 * keys choose.
 */
export function RadioButtons({ label, className, children }: RadioButtonsProps) {
  const group = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const radios = [...group.current!.querySelectorAll<HTMLElement>('[role="radio"]:enabled')]
    const chosen = radios.find((radio) => radio.ariaChecked === 'true') ?? radios[0]
    for (const radio of radios) radio.tabIndex = radio === chosen ? 0 : -1
  })
  const chooseByKey = (event: KeyboardEvent<HTMLElement>) => {
    const radios = event.currentTarget.querySelectorAll<HTMLElement>('[role="radio"]:enabled')
    const next = moveFocusByKey(event, radios, { axis: 'both', wrap: true })
    if (next !== undefined) radios[next]?.click()
  }
  return (
    <div
      ref={group}
      className={className}
      role="radiogroup"
      aria-label={label}
      tabIndex={-1}
      onKeyDown={chooseByKey}
    >
      {children}
    </div>
  )
}
