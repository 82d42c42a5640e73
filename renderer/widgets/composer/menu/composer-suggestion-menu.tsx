import { Fragment, useEffect, useLayoutEffect, useRef, useState, type CSSProperties, type Ref } from 'react'
import { createPortal } from 'react-dom'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import { t } from '../../../i18n/translate.ts'
import {
  ClockIcon,
  CommandIcon,
  CompactIcon,
  PlanIcon,
  PublishIcon,
  SkillIcon,
} from '../../../ui/icons/icon-set.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { Kbd } from '../../../ui/kit/marks.tsx'
import { AgentUsageInline } from '../../agent-usage/agent-usage.tsx'
import { PluginIcon } from '../../plugins/plugin-icon.tsx'
import type { MentionTrigger } from '../mentions/mention-trigger.ts'
import type { ComposerMenuItem } from './composer-menu-items.ts'
import './composer-suggestion-menu.css'
import { placeMenu } from './menu-place.ts'
import './texts.ts'
import '../../agent-usage/texts.ts'

interface ComposerSuggestionMenuProps {
  id: string
  trigger: MentionTrigger['trigger']
  items: readonly ComposerMenuItem[]
  selected: number
  onSelect: (index: number) => void
  onUse: (item: ComposerMenuItem) => void
  usageLimits?: readonly UsageLimit[]
  ref?: Ref<HTMLDivElement>
}

const LIST_NAMES = { '/': 'commands', '@': 'mentions', $: 'skills' }

export function ComposerSuggestionMenu(props: ComposerSuggestionMenuProps) {
  // A marker element locates the enclosing prompt box. Inside a dialog, which would clip it, the menu floats.
  const [marker, setMarker] = useState<HTMLElement | null>(null)
  const box = marker?.closest<HTMLElement>('.prompt-box')
  const list = box && <SuggestionList {...props} box={box} isFloating={box.closest('.ui-dialog') !== null} />
  return (
    <>
      <span ref={setMarker} hidden />
      {list}
    </>
  )
}

function SuggestionList({
  id,
  trigger,
  items,
  selected,
  onSelect,
  onUse,
  usageLimits = [],
  ref,
  box,
  isFloating,
}: ComposerSuggestionMenuProps & { box: HTMLElement; isFloating: boolean }) {
  const options = useRef<HTMLDivElement>(null)
  const { side, style } = useMenuPlace(box, options, isFloating, items.length)
  useEffect(() => {
    if (selected === 0) options.current!.scrollTop = 0
    else options.current!.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' })
  }, [selected, items])

  const name = t(`contextMenu.list.${LIST_NAMES[trigger]}`)
  const menu = (
    <div
      ref={ref}
      className={classes(
        'composer-command-menu composer-context-menu',
        isFloating && 'is-floating',
        side !== 'above' && `is-${side}`,
      )}
      style={style}
      // The focus stays in the editor.
      onMouseDown={(event) => event.preventDefault()}
      role="presentation"
    >
      <div ref={options} id={id} className="composer-context-menu-options" role="listbox" aria-label={name}>
        {items.map((item, at) => (
          <Fragment key={item.id}>
            {item.section !== items[at - 1]?.section && (
              <div className="composer-context-menu-section" role="presentation">
                {t(`contextMenu.section.${item.section}`)}
              </div>
            )}
            <button
              id={`${id}-${item.id}`}
              type="button"
              role="option"
              className={classes('composer-context-menu-item', at === selected && 'is-active')}
              aria-selected={at === selected}
              tabIndex={-1}
              title={item.source}
              onPointerMove={() => at !== selected && onSelect(at)}
              onClick={() => onUse(item)}
            >
              <ItemIcon item={item} />
              <span>{item.kind === 'mention' ? item.label : `/${item.command}`}</span>
              <small>{item.kind === 'mention' ? item.description : item.label}</small>
            </button>
          </Fragment>
        ))}
      </div>
      {items.length === 0 && (
        <div className="composer-context-menu-empty" role="status">
          {t('contextMenu.noMatch')}
        </div>
      )}
      {trigger === '/' && usageLimits.length > 0 && (
        <div className="composer-context-menu-usage" role="group" aria-label={t('agentUsage.title')}>
          <AgentUsageInline limits={usageLimits} compact />
        </div>
      )}
      <div className="composer-context-menu-keys">
        <Kbd>↑↓</Kbd> {t('contextMenu.keys.select')}
        <Kbd>↵</Kbd> {t('contextMenu.keys.use')}
        <Kbd>Esc</Kbd> {t('contextMenu.keys.close')}
      </div>
    </div>
  )
  return isFloating ? createPortal(menu, document.body) : menu
}

const ACTION_ICONS = {
  plan: PlanIcon,
  compact: CompactIcon,
  later: ClockIcon,
  publish: PublishIcon,
}

function ItemIcon({ item }: { item: ComposerMenuItem }) {
  if (item.kind === 'plugin-command') return <CommandIcon size="sm" />
  if (item.kind === 'command') {
    const ActionIcon = ACTION_ICONS[item.action]
    return <ActionIcon size="sm" />
  }
  const { suggestion } = item
  if (suggestion.type === 'skill') return <SkillIcon size="sm" />
  return <PluginIcon plugin={suggestion.value} name={suggestion.value.displayName} size={14} />
}

/** The containers that the menu must stay inside. */
const AREAS = ['.agent-body, .home-page, .dock-body', '.desktop-window-content']

function useMenuPlace(
  box: HTMLElement,
  options: React.RefObject<HTMLDivElement | null>,
  isFloating: boolean,
  itemCount: number,
): { side: 'above' | 'below' | 'inside'; style: CSSProperties } {
  const [place, setPlace] = useState<{ side: 'above' | 'below' | 'inside'; style: CSSProperties }>()
  useLayoutEffect(() => {
    const list = options.current!
    const update = () => {
      const rect = box.getBoundingClientRect()
      const areas = isFloating ? [] : AREAS.flatMap((selector) => box.closest(selector) ?? [])
      const rects = areas.map((area) => area.getBoundingClientRect())
      const bounds = {
        top: Math.max(0, ...rects.map(({ top }) => top)),
        bottom: Math.min(window.innerHeight, ...rects.map(({ bottom }) => bottom)),
      }
      const contentHeight = list.parentElement!.offsetHeight - list.clientHeight + list.scrollHeight
      const preferred = box.matches('.prompt-box-home') ? 'below' : 'above'
      const next = placeMenu(rect, bounds, contentHeight, preferred)
      setPlace({ side: next.side, style: menuStyle(next, rect, isFloating) })
    }
    update()
    const resized = new ResizeObserver(update)
    resized.observe(box)
    if (box.parentElement) resized.observe(box.parentElement)
    window.addEventListener('resize', update)
    document.addEventListener('scroll', update, true)
    return () => {
      resized.disconnect()
      window.removeEventListener('resize', update)
      document.removeEventListener('scroll', update, true)
    }
  }, [box, options, isFloating, itemCount])
  return place ?? { side: 'above', style: { visibility: 'hidden' } }
}

const GAP = 6

function menuStyle(place: ReturnType<typeof placeMenu>, box: DOMRect, isFloating: boolean): CSSProperties {
  const { maxHeight } = place
  const span = isFloating ? { left: box.left, width: box.width } : { left: 0, right: 0 }
  switch (place.side) {
    case 'above':
      return { ...span, maxHeight, bottom: GAP + (isFloating ? window.innerHeight - box.top : box.height) }
    case 'below':
      return { ...span, maxHeight, top: GAP + (isFloating ? box.bottom : box.height) }
    case 'inside':
      return { ...span, maxHeight, top: place.top - (isFloating ? 0 : box.top) }
  }
}
