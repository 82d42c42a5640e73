import type { MenuItem } from '../overlays/menu.tsx'

interface ToolbarItem {
  /** The lowest folds first. */
  priority: number
  /** The item as entries of a menu. */
  menu: readonly MenuItem[]
  sequence: number
}

/** The items of one toolbar, and how many of them have folded into its menu. */
export class DockToolbarScope {
  #items = new Map<string, ToolbarItem>()
  #lastSequence = 0
  /** For each folded item the width at which it may come back. */
  #widths: number[] = []
  #menus = 0
  #version = 0
  #menuVersion = 0
  #listeners = new Set<() => void>()

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }
  /** Changes whenever an item folds or unfolds. */
  readonly version = () => this.#version
  /** Also changes when the menu entries of folded items do. */
  readonly menuVersion = () => this.#menuVersion

  /** Keeps the item's place when it registers again. */
  register(id: string, priority: number, menu: readonly MenuItem[]) {
    const known = this.#items.get(id)
    this.#items.set(id, { priority, menu, sequence: known?.sequence ?? ++this.#lastSequence })
    if (known?.priority !== priority) this.#changed()
    else if (this.isFolded(id)) this.#menuChanged()
  }

  remove(id: string) {
    if (!this.#items.delete(id)) return
    this.#widths.length = Math.min(this.#widths.length, this.#items.size)
    this.#changed()
  }

  /** Registers a menu that shows the folded items, until the returned function is called. */
  addMenu(): () => void {
    this.#menus += 1
    this.#changed()
    return () => {
      this.#menus -= 1
      this.#changed()
    }
  }

  get hasMenu(): boolean {
    return this.#menus > 0
  }

  get foldedCount(): number {
    return this.#widths.length
  }

  isFolded(id: string): boolean {
    return this.#folded().some(([folded]) => folded === id)
  }

  /** Folds or unfolds at most one item for a toolbar of this width whose content is too wide by `overflow`. */
  fit(width: number, overflow: number) {
    if (overflow > 1) {
      if (this.#widths.length === this.#items.size) return
      this.#widths.push(width + overflow)
    } else {
      const next = this.#widths.at(-1)
      if (next === undefined || width < next) return
      this.#widths.pop()
    }
    this.#changed()
  }

  foldedEntries(): MenuItem[] {
    const entries = this.#folded()
      .toSorted(([, a], [, b]) => a.sequence - b.sequence)
      .map(([, { menu }]) => menu)
      .filter((items) => items.length > 0)
    return entries.flatMap((items, at) => (at === 0 ? items : ['separator' as const, ...items]))
  }

  #folded() {
    return [...this.#items]
      .toSorted(([, a], [, b]) => a.priority - b.priority || b.sequence - a.sequence)
      .slice(0, this.#widths.length)
  }

  #changed() {
    this.#version += 1
    this.#menuChanged()
  }

  #menuChanged() {
    this.#menuVersion += 1
    for (const listener of this.#listeners) listener()
  }
}

const scopes = new WeakMap<Element, DockToolbarScope>()

export function toolbarScopeFor(toolbar: Element): DockToolbarScope {
  const scope = scopes.get(toolbar) ?? new DockToolbarScope()
  scopes.set(toolbar, scope)
  return scope
}

/** How much wider a row's content is than the row. Content that is pushed out at the start counts too. */
export function toolbarOverflow(row: HTMLElement): number {
  const start = row.getBoundingClientRect().left + parseFloat(getComputedStyle(row).paddingLeft)
  const first = Math.min(...laidOutChildren(row).map((child) => child.getBoundingClientRect().left))
  const before = Number.isFinite(first) ? Math.max(start - first, 0) : 0
  return Math.max(row.scrollWidth - row.clientWidth, 0) + before
}

function laidOutChildren(row: Element): Element[] {
  return [...row.children].flatMap((child) => {
    if (getComputedStyle(child).display === 'contents') return laidOutChildren(child)
    const { width, height } = child.getBoundingClientRect()
    return width > 0 && height > 0 ? [child] : []
  })
}
