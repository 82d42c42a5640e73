import {
  applyEdits,
  findNodeAtLocation,
  format,
  modify,
  parseTree,
  type JSONPath,
  type Node,
} from 'jsonc-parser'

const FORMATTING = { tabSize: 2, insertSpaces: true, keepLines: false }

/**
 * Sets the value at a path, or removes it when there is none. Only the lines that the edit touches are formatted, so
 * the person's comments and layout stay.
 */
export function modifyFormattedJsonc(text: string, path: JSONPath, value: unknown): string {
  const [edit] = modify(text, path, value, {})
  if (!edit) return text
  const edited = applyEdits(text, [edit])
  let begin = edit.offset
  let end = edit.offset + edit.content.length
  if (edit.length === 0 || edit.content === '') {
    begin = edited.lastIndexOf('\n', begin - 1) + 1
    const lineEnd = edited.indexOf('\n', end)
    end = lineEnd === -1 ? edited.length : lineEnd
  }
  // Applied in one pass: with thousands of models, copying the text for each edit would be too slow.
  let position = 0
  const pieces: string[] = []
  for (const { offset, length, content } of format(
    edited,
    { offset: begin, length: end - begin },
    FORMATTING,
  )) {
    pieces.push(edited.slice(position, offset), content)
    position = offset + length
  }
  return pieces.join('') + edited.slice(position)
}

/**
 * Changes a list element by element: `change` gives an element's new text, or nothing to drop it; `added` goes to the
 * end. What stands between the elements that stay, such as comments, stays too.
 */
export function editJsoncList(
  text: string,
  path: JSONPath,
  change: (element: string, index: number) => string | undefined,
  added: readonly unknown[] = [],
): string {
  const list = findNodeAtLocation(parseTree(text)!, path)
  if (list?.type !== 'array') throw new Error(`${path.join('.')} is not a list`)
  const elements = list.children ?? []
  const kept = elements.flatMap((node, index) => {
    const changed = change(text.slice(node.offset, node.offset + node.length), index)
    return changed === undefined ? [] : [{ changed, index }]
  })
  // Without a neighbour to stand beside, new elements are formatted with their list.
  if (kept.length === 0) return modifyFormattedJsonc(text, path, added)

  const indent = indentation(text, elements[0]!)
  const gapAfter = (index: number) => {
    const end = elements[index + 1]?.offset ?? list.offset + list.length
    return text.slice(elements[index]!.offset + elements[index]!.length, end)
  }
  const pieces = [text.slice(0, elements[0]!.offset)]
  for (const [place, { changed, index }] of kept.entries()) {
    pieces.push(changed)
    if (place < kept.length - 1) pieces.push(gapAfter(index))
  }
  for (const value of added)
    pieces.push(`,\n${indent}${JSON.stringify(value, undefined, 2).replaceAll('\n', `\n${indent}`)}`)
  pieces.push(gapAfter(elements.length - 1), text.slice(list.offset + list.length))
  return pieces.join('')
}

/** The blanks before the first thing in a node's line. */
function indentation(text: string, node: Node): string {
  const lineStart = text.lastIndexOf('\n', node.offset - 1) + 1
  return /^[ \t]*/.exec(text.slice(lineStart, node.offset))![0]
}
