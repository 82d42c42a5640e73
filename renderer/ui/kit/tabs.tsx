import type { KeyboardEvent, ReactNode } from 'react'
import { indexAfterKey } from '../behavior/arrow-keys.ts'
import { classes } from './classes.ts'

interface Tab<Value extends string> {
  value: Value
  label: string
  icon?: ReactNode
  count?: number
  /** What waits for the person in this tab, for screen readers; others see a dot. */
  attention?: string
}

interface TabsProps<Value extends string> {
  label: string
  value: Value
  tabs: readonly Tab<Value>[]
  onChange: (value: Value) => void
  variant?: 'underline' | 'pills'
}

export function Tabs<Value extends string>({
  label,
  value,
  tabs,
  onChange,
  variant = 'underline',
}: TabsProps<Value>) {
  const stepWithArrows = (event: KeyboardEvent<HTMLElement>) => {
    const current = tabs.findIndex((tab) => tab.value === value)
    const next = indexAfterKey(event, current, tabs.length, { axis: 'horizontal', wrap: true })
    if (next === undefined) return
    onChange(tabs[next]!.value)
    event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')[next]!.focus()
  }
  return (
    <div
      className={classes('ui-tabs', `ui-tabs-${variant}`)}
      role="tablist"
      aria-label={label}
      tabIndex={-1}
      onKeyDown={stepWithArrows}
    >
      {tabs.map((tab) => {
        const selected = tab.value === value
        return (
          <button
            key={tab.value}
            type="button"
            role="tab"
            className={classes('ui-tab', selected && 'is-selected')}
            aria-selected={selected}
            tabIndex={selected ? 0 : -1}
            onClick={() => onChange(tab.value)}
          >
            {tab.icon && (
              <span className="ui-tab-icon" aria-hidden>
                {tab.icon}
              </span>
            )}
            {tab.label}
            {tab.count !== undefined && <span className="ui-tab-count">{tab.count}</span>}
            {tab.attention && (
              <span className="ui-tab-dot">
                <span className="visually-hidden">{tab.attention}</span>
              </span>
            )}
          </button>
        )
      })}
    </div>
  )
}
