import { useEffect, useRef, useState, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { Button } from '../kit/button.tsx'

const INCREMENTAL_LIST_STEP = 48
const REACH = '160px'

/** How many items a list last showed, for as long as the window lives. */
const remembered = new Map<string, number>()

/**
 * Shows a long list 48 items at a time: draw `limit` items and `next` right after them. With `keepPageAs` a list
 * that is shown again starts where it was.
 */
export function useIncrementalList(total: number, keepPageAs?: string): { limit: number; next: ReactNode } {
  const [limit, setLimit] = useState(() => remembered.get(keepPageAs ?? '') ?? INCREMENTAL_LIST_STEP)
  const showMore = () => {
    const more = limit + INCREMENTAL_LIST_STEP
    if (keepPageAs) remembered.set(keepPageAs, more)
    setLimit(more)
  }
  return { limit, next: limit < total && <ListEnd key={limit} onReach={showMore} /> }
}

/** Calls `onReach` when it nears the viewport. Remounted for each page, so that the observer fires again. */
function ListEnd({ onReach }: { onReach: () => void }) {
  const end = useRef<HTMLDivElement>(null)
  const reach = useRef(onReach)
  useEffect(() => {
    const watcher = new IntersectionObserver(
      ([entry]) => {
        if (!entry!.isIntersecting) return
        watcher.disconnect()
        reach.current()
      },
      { rootMargin: REACH },
    )
    watcher.observe(end.current!)
    return () => watcher.disconnect()
  }, [])
  return (
    <div ref={end}>
      <Button size="sm" variant="ghost" onClick={onReach}>
        {t('common.showMore')}
      </Button>
    </div>
  )
}
