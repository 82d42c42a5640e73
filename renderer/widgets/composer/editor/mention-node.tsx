/*
 * Defines the editor node that holds a mention and shows it as a React chip. Its text content is
 * the token, so reading the editor's text gives back the prompt, and offsets count a chip by the
 * length of its token.
 */
import { DecoratorNode, type LexicalNode, type NodeKey, type SerializedLexicalNode } from 'lexical'
import type { ReactNode } from 'react'
import { MentionChip } from './mention-chip.tsx'
import type { MentionValue } from './mention-decorations.ts'

type SerializedMentionNode = SerializedLexicalNode & { mention: MentionValue }

/** A chip in the text. For the caret it is one character, for the prompt its token. */
export class MentionNode extends DecoratorNode<ReactNode> {
  __mention: MentionValue

  constructor(mention: MentionValue, key?: NodeKey) {
    super(key)
    this.__mention = mention
  }

  static override getType() {
    return 'prompt-mention'
  }

  static override clone(node: MentionNode) {
    // Lexical clones a node to change it and recognises the copy by its key, so the key has to be
    // passed on.
    return new MentionNode(node.__mention, node.__key)
  }

  static override importJSON({ mention }: SerializedMentionNode) {
    return new MentionNode(mention)
  }

  override exportJSON(): SerializedMentionNode {
    return { ...super.exportJSON(), mention: this.__mention }
  }

  /**
   * Only the outer element; Lexical renders what `decorate` returns into it.
   */
  override createDOM() {
    const element = document.createElement('span')
    element.className = 'prompt-mention-node'
    return element
  }

  override updateDOM() {
    return false // a changed mention is a new node
  }

  override getTextContent() {
    return this.__mention.token
  }

  override isInline() {
    return true
  }

  override isKeyboardSelectable() {
    // Arrow keys pass over the chip instead of selecting it as a node.
    return false
  }

  override decorate() {
    return <MentionChip value={this.__mention} />
  }
}

export function isMentionNode(node: LexicalNode): node is MentionNode {
  return node instanceof MentionNode
}
