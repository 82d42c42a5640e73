import { Component, createRef, type ReactNode } from 'react'
import { scrollContainerOf } from './scroll-container.ts'

interface SteadyListProps {
  /** The index of the first child in the whole list. */
  first: number
  children: ReactNode
}

interface Reading {
  element: Element
  top: number
}

/** Keeps the scroll position steady while earlier children are inserted above. */
export class SteadyList extends Component<SteadyListProps> {
  #root = createRef<HTMLDivElement>()

  // A class, because only `getSnapshotBeforeUpdate` sees the DOM just before React changes it. The reader may have
  // scrolled since the render.
  override getSnapshotBeforeUpdate(before: SteadyListProps): Reading | null {
    const element = before.first > this.props.first && this.#root.current?.firstElementChild
    return element ? { element, top: element.getBoundingClientRect().top } : null
  }

  override componentDidUpdate(_props: SteadyListProps, _state: object, reading: Reading | null) {
    if (!reading) return
    const shift = reading.element.getBoundingClientRect().top - reading.top
    scrollContainerOf(this.#root.current)?.scrollBy({ top: shift, behavior: 'instant' })
  }

  override render() {
    return (
      <div ref={this.#root} className="turns">
        {this.props.children}
      </div>
    )
  }
}
