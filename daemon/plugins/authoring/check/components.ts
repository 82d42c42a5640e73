interface Named {
  name: string
  /** The reason. */
  deprecated?: string
}

/** The contract of the page components, as a Custom Elements Manifest. These are the members that checks read. */
export interface ComponentsContract {
  modules: { declarations: ComponentDeclaration[] }[]
}

export interface ComponentDeclaration {
  tagName: string
  deprecated?: string
  attributes: Named[]
  events: Named[]
  cssParts: Named[]
  cssProperties: Named[]
}

/** The names that the components have of one kind. */
export function namesOf(
  components: readonly ComponentDeclaration[],
  kind: 'events' | 'cssParts' | 'cssProperties',
): Set<string> {
  return new Set(components.flatMap((component) => component[kind].map(({ name }) => name)))
}
