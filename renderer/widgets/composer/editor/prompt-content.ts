/*
 * Writes a prompt into the editor as text, line breaks and chips, and reads text, chips and caret
 * back as offsets in the plain prompt. All functions share one way of counting: a chip is as long
 * as its token, a line break is one character, and so is the gap between two paragraphs. If one of
 * them counted differently, the caret would jump and chips would seem to have moved.
 */
import {
  $createLineBreakNode,
  $createParagraphNode,
  $createTextNode,
  $getNodeByKey,
  $getRoot,
  $getSelection,
  $isElementNode,
  $isRangeSelection,
  $isRootNode,
  $isTextNode,
  type ElementNode,
  type LexicalNode,
  type PointType,
} from 'lexical'
import { decorationKey, type MentionDecoration } from './mention-decorations.ts'
import { isMentionNode, MentionNode } from './mention-node.tsx'

// Converts between the editor's content and plain text with offsets. Call these inside a Lexical update or read. We
// write one paragraph, but Lexical may split it into several.

export function writePromptContent(text: string, decorations: readonly MentionDecoration[]) {
  const paragraph = $createParagraphNode()
  let written = 0
  // Needs the ranges sorted and without overlap. For "a $x b" with a chip from 2 to 4 this appends
  // "a ", the chip and " b".
  for (const { start, end, mention } of decorations) {
    appendText(paragraph, text.slice(written, start))
    paragraph.append(new MentionNode(mention))
    written = end
  }
  appendText(paragraph, text.slice(written))
  $getRoot().clear().append(paragraph)
}

function appendText(paragraph: ElementNode, text: string) {
  for (const [at, line] of text.split('\n').entries()) {
    if (at > 0) paragraph.append($createLineBreakNode())
    // An empty line gets no text node: "a\n\nb" becomes a text, two breaks and a text.
    if (line) paragraph.append($createTextNode(line))
  }
}

export function readPromptText(): string {
  // Joined by hand, since the root's own text content puts two line feeds between paragraphs.
  return $getRoot()
    .getChildren()
    .map((paragraph) => paragraph.getTextContent())
    .join('\n')
}

/**
 * Built in the same form as the key of freshly computed decorations, so comparing the two tells
 * whether the chips have to be rewritten.
 */
export function editorDecorationKey(): string {
  const chips: Pick<MentionDecoration, 'start' | 'mention'>[] = []
  let offset = 0
  for (const paragraph of $getRoot().getChildren()) {
    for (const node of childrenOf(paragraph)) {
      if (isMentionNode(node)) chips.push({ start: offset, mention: node.__mention })
      offset += node.getTextContentSize()
    }
    offset++ // the line feed between paragraphs
  }
  return decorationKey(chips)
}

export interface TextSelection {
  start: number
  end: number
}

/** Both ends of the selection, the smaller first. */
export function selectedOffsets(): TextSelection | undefined {
  const selection = $getSelection()
  if (!$isRangeSelection(selection)) return undefined
  // The anchor lies behind the focus when the person selects backwards, hence the sorting.
  const [start = 0, end = 0] = [selection.anchor, selection.focus]
    .map(pointTextOffset)
    .toSorted((one, other) => one - other)
  return { start, end }
}

/** Where the caret stands: the end of the selection that moves. */
export function caretOffset(): number | undefined {
  const selection = $getSelection()
  return $isRangeSelection(selection) ? pointTextOffset(selection.focus) : undefined
}

export function pointTextOffset({ key, type, offset }: Pick<PointType, 'key' | 'type' | 'offset'>): number {
  const node = $getNodeByKey(key)
  if (!node) return 0
  // In a text the offset counts characters, in an element it counts children. Directly in the
  // root, each paragraph passed adds its line feed: after a first paragraph "ab", child offset 1
  // gives 2 + 1 = 3.
  const inside =
    type === 'text' ? offset : textSize(childrenOf(node).slice(0, offset)) + ($isRootNode(node) ? offset : 0)
  return inside + precedingSize(node)
}

/**
 * Climbs to the root and adds up what stands before the node on each level. With paragraphs "ab"
 * and "cd", the text "cd" has 2 + 1 = 3 before it.
 */
function precedingSize(node: LexicalNode): number {
  const parent = node.getParent()
  if (!parent) return 0
  const siblings = node.getPreviousSiblings()
  return textSize(siblings) + ($isRootNode(parent) ? siblings.length : 0) + precedingSize(parent)
}

/** Puts the caret at an offset, after a chip whose token the offset falls into. */
export function selectTextOffset(offset: number) {
  const paragraphs = $getRoot().getChildren().filter($isElementNode)
  const last = paragraphs.at(-1)
  if (!last) return
  let rest = Math.max(offset, 0)
  for (const paragraph of paragraphs) {
    const size = paragraph.getTextContentSize()
    // An offset at the very end of a paragraph stays in it; one past the whole text goes to the
    // last paragraph.
    if (rest <= size || paragraph === last) return selectInParagraph(paragraph, rest)
    rest -= size + 1
  }
}

function selectInParagraph(paragraph: ElementNode, offset: number) {
  let rest = offset
  for (const [at, node] of paragraph.getChildren().entries()) {
    const size = node.getTextContentSize()
    // Text is tried first, so a caret between a text and a chip lands in the text. For "hi ", the
    // chip "$foo" and " x", offset 5 leaves 2 at the chip, which is inside its 4 characters, so
    // the caret goes to child position 2, behind it.
    if ($isTextNode(node) && rest <= size) return void node.select(rest, rest)
    if (rest === 0) return void paragraph.select(at, at)
    if (rest < size) return void paragraph.select(at + 1, at + 1)
    rest -= size
  }
  // Reached when the paragraph is empty, ends in a chip or a break, or is shorter than the offset.
  paragraph.selectEnd()
}

function childrenOf(node: LexicalNode): LexicalNode[] {
  return $isElementNode(node) ? node.getChildren() : []
}

function textSize(nodes: readonly LexicalNode[]) {
  return nodes.reduce((sum, node) => sum + node.getTextContentSize(), 0)
}
