/** The other panels, and the project types that live in them, come with the parts that fill them. */
const BUILT_PANELS = ['chat', 'game']

export function isPanelBuilt(panel: string): boolean {
  return BUILT_PANELS.includes(panel)
}
