import { LexicalComposer } from '@lexical/react/LexicalComposer'
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext'
import { ContentEditable } from '@lexical/react/LexicalContentEditable'
import { LexicalErrorBoundary } from '@lexical/react/LexicalErrorBoundary'
import { HistoryPlugin } from '@lexical/react/LexicalHistoryPlugin'
import { PlainTextPlugin } from '@lexical/react/LexicalPlainTextPlugin'
import {
  $setSelection,
  COMMAND_PRIORITY_CRITICAL,
  HISTORY_MERGE_TAG,
  HISTORY_PUSH_TAG,
  KEY_DOWN_COMMAND,
  type LexicalEditor,
} from 'lexical'
import {
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type AriaAttributes,
  type Ref,
} from 'react'
import type { PluginMention } from '#shared/agent/turns.ts'
import type { ComposerPlugin } from '#shared/plugins/composer-capabilities.ts'
import { isComposingKey } from '../../../ui/behavior/key-presses.ts'
import { classes } from '../../../ui/kit/classes.ts'
import { MentionPluginsContext } from './mention-chip.tsx'
import { decorationKey, mentionDecorations } from './mention-decorations.ts'
import { MentionNode } from './mention-node.tsx'
import {
  caretOffset,
  editorDecorationKey,
  readPromptText,
  selectedOffsets,
  selectTextOffset,
  writePromptContent,
  type TextSelection,
} from './prompt-content.ts'
import './prompt-editor.css'

export interface PromptEditorHandle {
  /** With an offset the caret goes there. */
  focus(offset?: number): void
  contains(element: Node): boolean
  /** An input method is at work. What the owner puts into the text meanwhile is lost. */
  isComposing(): boolean
}

export interface PromptEditorProps {
  value: string
  /** Called only for the person's own edits. */
  onChange: (text: string) => void
  onSelectionChange?: (offset: number) => void
  /** Returns whether it handled the key. */
  onKeyDown?: (event: KeyboardEvent, selection: TextSelection) => boolean
  /** Shown as chips where the text holds them, as are the names of skills. */
  mentions?: readonly PluginMention[]
  plugins?: readonly ComposerPlugin[]
  skills?: readonly string[]
  placeholder?: string
  disabled?: boolean
  inputRef?: Ref<PromptEditorHandle>
  className?: string
  aria?: AriaAttributes
}

const NONE: readonly never[] = []

/** The text field of every prompt: plain text in which plugins and skills are chips. */
export function PromptEditor(props: PromptEditorProps) {
  const { value, mentions = NONE, plugins = NONE, skills = NONE, placeholder = '', className, aria } = props
  const { disabled = false } = props
  const [initialConfig] = useState({
    namespace: 'prompt',
    nodes: [MentionNode],
    editable: !disabled,
    editorState: () => writePromptContent(value, mentionDecorations(value, mentions, skills)),
    onError(error: Error) {
      throw error
    },
  })
  return (
    <MentionPluginsContext value={plugins}>
      <LexicalComposer initialConfig={initialConfig}>
        <div className="prompt-editor-frame">
          <PlainTextPlugin
            ErrorBoundary={LexicalErrorBoundary}
            contentEditable={
              <ContentEditable
                {...aria}
                // The "nokey" class keeps the canvas from handling keys pressed here.
                className={classes('prompt-editor', 'nokey', className)}
                role="textbox"
                aria-multiline
                aria-placeholder={placeholder}
                aria-disabled={disabled || undefined}
                spellCheck
                placeholder={
                  <div className="prompt-editor-placeholder" aria-hidden>
                    {placeholder}
                  </div>
                }
              />
            }
          />
        </div>
        <HistoryPlugin />
        <EditorConnection {...props} />
      </LexicalComposer>
    </MentionPluginsContext>
  )
}

/** Syncs the owner's text with the editor's content, and forwards keys and caret changes. */
function EditorConnection({
  value,
  onChange,
  onSelectionChange,
  onKeyDown,
  mentions = NONE,
  skills = NONE,
  disabled = false,
  inputRef,
}: PromptEditorProps) {
  const [editor] = useLexicalComposerContext()
  const listKey = [
    mentions
      .map(({ marketplaceId, name, displayName }) => `${marketplaceId}/${name}/${displayName}`)
      .join('|'),
    skills.join('|'),
  ].join('\n')
  // The content last synced with the owner. An update that matches it isn't reported again.
  const known = useRef({ text: value, listKey })

  useLayoutEffect(() => editor.setEditable(!disabled), [editor, disabled])
  useImperativeHandle(inputRef, () => editorHandle(editor), [editor])

  const report = useEffectEvent(() => {
    const text = readPromptText()
    if (text !== known.current.text) {
      known.current.text = text
      onChange(text)
    }
    const caret = caretOffset()
    if (caret !== undefined) onSelectionChange?.(caret)
  })
  useLayoutEffect(
    () => editor.registerUpdateListener(({ editorState }) => editorState.read(report)),
    [editor],
  )

  const adoptValue = useEffectEvent(() => {
    if (editor.isComposing()) return
    const before = known.current.text
    const isKnownText = before === value
    if (isKnownText && known.current.listKey === listKey) return

    known.current = { text: value, listKey }
    const decorations = mentionDecorations(value, mentions, skills)
    if (isKnownText && decorationKey(decorations) === editor.read(editorDecorationKey)) return
    const hasFocus = editor.getRootElement()?.contains(document.activeElement)
    const write = () => {
      const caret = hasFocus ? caretOffset() : undefined
      writePromptContent(value, decorations)
      const inserted = value.endsWith(before) ? value.length - before.length : 0 // in front of the text
      if (caret !== undefined) selectTextOffset(Math.min(caret + inserted, value.length))
      else $setSelection(null) // the page's selection would bring the focus along
    }
    editor.update(write, { tag: isKnownText ? HISTORY_MERGE_TAG : HISTORY_PUSH_TAG })
  })
  // A layout effect: a later one could restore a text that the person has changed since.
  useLayoutEffect(() => adoptValue(), [value, listKey])

  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    if (isComposingKey(event)) return false
    return onKeyDown?.(event, selectedOffsets() ?? { start: 0, end: 0 }) ?? false
  })
  useEffect(
    () => editor.registerCommand(KEY_DOWN_COMMAND, (event) => handleKey(event), COMMAND_PRIORITY_CRITICAL),
    [editor],
  )
  return null
}

function editorHandle(editor: LexicalEditor): PromptEditorHandle {
  return {
    focus(offset) {
      editor.getRootElement()?.focus({ preventScroll: true }) // at once, where the library would wait for its next update
      editor.focus()
      if (offset !== undefined) editor.update(() => selectTextOffset(offset))
    },
    contains: (element) => editor.getRootElement()?.contains(element) ?? false,
    isComposing: () => editor.isComposing(),
  }
}
