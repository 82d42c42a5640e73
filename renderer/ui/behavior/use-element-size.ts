import { useLayoutEffect, useState } from 'react'

/** An element's last non-zero client size, so that a list keeps its rows while its panel is hidden. 0 before that. */
export function useElementSize(element: HTMLElement | null, side: 'clientWidth' | 'clientHeight'): number {
  const [size, setSize] = useState(0)
  useLayoutEffect(() => {
    if (!element) return
    const measure = () => setSize((last) => element[side] || last)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [element, side])
  return size
}
