export class CanvasOpError extends Error {
  /** The list was made against another version of the board: it names a node or edge that is missing or taken. */
  readonly conflict: boolean

  constructor(message: string, conflict = false) {
    super(message)
    this.name = 'CanvasOpError'
    this.conflict = conflict
  }
}
