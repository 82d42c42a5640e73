/** The package has no types. This is the part that we use. */
declare module 'npm-packlist' {
  interface Walker {
    tree: object
    path: string
    parent: Walker | null
    emit(event: 'error', error: unknown): boolean
    /** Asked with `asFolder` too, since the entry's kind isn't known yet. `basename` is set when a child walker asks. */
    filterEntry(this: Walker, entry: string, asFolder?: boolean, basename?: string): boolean
    addIgnoreFile(this: Walker, file: string, done: () => void): void
    onReadIgnoreFile(file: string, rules: string, done: () => void): void
  }
  const packlist: { (tree: object): Promise<string[]>; Walker: { prototype: Walker } }
  export default packlist
}
