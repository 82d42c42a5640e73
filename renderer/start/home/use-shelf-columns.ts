import { useEffect, useRef, useState } from 'react'

/** How many cards stand side by side in a section: what its style sheet says for its width. */
export function useShelfColumns() {
  const section = useRef<HTMLElement>(null)
  const [columns, setColumns] = useState(4)
  useEffect(() => {
    const measure = () => {
      const head = section.current?.querySelector('.home-section-head')
      if (!head) return
      const count = Number(getComputedStyle(head).getPropertyValue('--project-shelf-columns'))
      if (Number.isInteger(count) && count >= 2 && count <= 5) setColumns(count)
    }
    const resized = new ResizeObserver(measure)
    if (section.current) resized.observe(section.current)
    return () => resized.disconnect()
  }, [])
  return { section, columns }
}
