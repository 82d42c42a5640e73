/** The element that the person picked in a page of the game. */
export interface PreviewPick {
  /** Lower case. */
  tag: string
  text?: string
  /** A CSS path of at most 500 characters. */
  selector: string
  /** In whole page pixels. */
  box: { x: number; y: number; width: number; height: number }
  path: string
}

const MAX_LABEL = 200

/** What the agent is told of a picked element, with the person's next message. */
export function previewElementContext({ tag, text, selector, box, path }: PreviewPick) {
  const element = `<${tag}>${text ? ` "${text}"` : ''}`
  return {
    kind: 'preview-element' as const,
    label: element.slice(0, MAX_LABEL),
    text: [
      `The user picked this element in the game preview, on page ${path}:`,
      `Element: ${element}`,
      `CSS path: ${selector}`,
      `Box in page pixels: x ${box.x}, y ${box.y}, ${box.width}×${box.height}`,
      'Find it in the project source from its text, classes and structure. Elements created by script have no markup of their own.',
    ].join('\n'),
  }
}
