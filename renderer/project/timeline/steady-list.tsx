import { Component, createRef, type ReactNode } from 'react'
import { scrollContainerOf } from './scroll-container.ts'

interface SteadyListProps {
  /** The place of the first child in the whole list. */
  first: number
  children: ReactNode
}

interface Reading {
  element: Element
  top: number
}

/** Keeps what is being read in its place while earlier children come in above it. */
export class SteadyList extends Component<SteadyListProps> {
  #root = createRef<HTMLDivElement>()

  // Only a class sees the page right before React changes it; meanwhile the reader may have scrolled on.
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
