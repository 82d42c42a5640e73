import { useEffect, useLayoutEffect, useRef, useState } from 'react'

/** Whether an element has come near the visible area. Once true it stays so. */
export function useInView(element: Element | null, margin = '200px'): boolean {
  const [seen, setSeen] = useState(false)
  useEffect(() => {
    if (seen || !element) return
    const observer = new IntersectionObserver(
      (changes) => {
        if (changes.some(({ isIntersecting }) => isIntersecting)) setSeen(true)
      },
      { rootMargin: margin },
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [seen, element, margin])
  return seen
}

const NEAR_MARGIN = 160

/** The same for an element that takes a ref. When continuous, it follows the element back out of sight. */
export function useNearViewport<Target extends Element = HTMLDivElement>(enabled = true, continuous = false) {
  const ref = useRef<Target>(null)
  const [near, setNear] = useState(false)
  // The observer answers after the first paint, so a picture that is there already would flicker on each page.
  useLayoutEffect(() => {
    if (enabled && ref.current && isNearWindow(ref.current)) setNear(true)
  }, [enabled])
  useEffect(() => {
    if (!enabled || !ref.current) return
    const observer = new IntersectionObserver(
      (changes) => {
        const isNear = changes.at(-1)!.isIntersecting
        if (continuous || isNear) setNear(isNear)
        if (isNear && !continuous) observer.disconnect()
      },
      { rootMargin: `${NEAR_MARGIN}px` },
    )
    observer.observe(ref.current)
    return () => observer.disconnect()
  }, [enabled, continuous])
  return { ref, near }
}

function isNearWindow(element: Element) {
  if (!element.checkVisibility()) return false // in a hidden panel, it would be at the window's corner
  const { top, bottom, left, right } = element.getBoundingClientRect()
  const isNear = (start: number, end: number, size: number) =>
    end >= -NEAR_MARGIN && start <= size + NEAR_MARGIN
  return isNear(top, bottom, innerHeight) && isNear(left, right, innerWidth)
}
