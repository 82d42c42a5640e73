import { useId, useRef, useState, type KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../i18n/translate.ts'
import { indexAfterKey, useActiveOptionInView } from '../../../ui/behavior/arrow-keys.ts'
import { isComposingKey } from '../../../ui/behavior/key-presses.ts'
import { useProjectFileImage } from '../../../ui/images/use-project-file.ts'
import { classes } from '../../../ui/kit/classes.ts'
import { lockedWhen, submitOnEnter, useImeSafeText } from '../chrome/ime-text.tsx'
import './media.css'
import './texts.ts'

interface Mention {
  alias: string
  name: string
  assetId?: string
}

interface VideoPromptInputProps {
  value: string
  disabled: boolean
  options: readonly Mention[]
  onChange: (text: string) => void
  onSubmit?: () => void
}

const MENTION_BEFORE_CARET = /(?:^|[\s\p{Script=Han}，。；：、（！？(])@([^@\s]*)$/u

/** The "@…" that is being typed; `start` is the place of its "@". */
export function mentionQuery(text: string, caret: number) {
  const typed = MENTION_BEFORE_CARET.exec(text.slice(0, caret))?.[1]
  return typed === undefined ? undefined : { start: caret - typed.length - 1, end: caret, text: typed }
}

/** A prompt in which "@" offers the node's reference images. */
export function VideoPromptInput({ value, disabled, options, onChange, onSubmit }: VideoPromptInputProps) {
  const area = useRef<HTMLTextAreaElement>(null)
  const menuId = useId()
  const { field, composing, replace } = useImeSafeText(value, onChange, disabled)
  const [typed, setQuery] = useState<ReturnType<typeof mentionQuery>>()
  const [active, setActive] = useState(0)
  const query = disabled ? undefined : typed
  const matches = query
    ? options.filter(({ alias, name }) => `${alias} ${name}`.toLowerCase().includes(query.text.toLowerCase()))
    : []
  useActiveOptionInView(menuId, matches[active] ? active : -1)

  const lookForQuery = () => {
    const { value: text, selectionStart, selectionEnd } = area.current!
    setQuery(
      composing.current || selectionStart !== selectionEnd ? undefined : mentionQuery(text, selectionStart),
    )
    setActive(0)
  }
  const insert = ({ alias }: Mention) => {
    const before = `${field.value.slice(0, query!.start)}@${alias} `
    flushSync(() => replace(before + field.value.slice(query!.end)))
    area.current!.setSelectionRange(before.length, before.length)
    setQuery(undefined)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (isComposingKey(event)) return
    if (query && event.key === 'Escape') {
      event.stopPropagation() // the expanded editor stays open
      return setQuery(undefined)
    }
    if (matches[active]) {
      setActive(indexAfterKey(event, active, matches.length, { wrap: true }) ?? active)
      if ((event.key === 'Enter' || event.key === 'Tab') && !event.shiftKey) {
        event.preventDefault()
        insert(matches[active])
      }
    }
    submitOnEnter(event, onSubmit)
  }
  return (
    <div className="canvas-video-prompt">
      <textarea
        {...field}
        ref={area}
        className="canvas-prompt nowheel"
        rows={3}
        aria-label={t('videoPrompt.label')}
        aria-autocomplete="list"
        aria-controls={matches.length > 0 ? menuId : undefined}
        aria-activedescendant={matches[active] && `${menuId}-${active}`}
        placeholder={t('videoPrompt.placeholder')}
        {...lockedWhen(disabled)}
        onChange={(event) => {
          field.onChange(event)
          lookForQuery()
        }}
        onCompositionEnd={(event) => {
          field.onCompositionEnd(event)
          lookForQuery()
        }}
        onBlur={(event) => {
          field.onBlur(event)
          setQuery(undefined)
        }}
        onSelect={lookForQuery}
        onKeyDown={onKeyDown}
      />
      {query && (
        <div
          className="canvas-mention-menu nowheel"
          role="presentation"
          onMouseDown={(event) => event.preventDefault()}
        >
          {matches.length === 0 ? (
            <p role="status">{t(options.length > 0 ? 'videoPrompt.noMatch' : 'videoPrompt.addImage')}</p>
          ) : (
            <div id={menuId} role="listbox" aria-label={t('videoPrompt.references')}>
              {matches.map((mention, index) => (
                <button
                  key={mention.alias}
                  id={`${menuId}-${index}`}
                  type="button"
                  role="option"
                  className={classes('ui-option', index === active && 'is-active')}
                  aria-selected={index === active}
                  tabIndex={-1}
                  onPointerMove={() => setActive(index)}
                  onClick={() => insert(mention)}
                >
                  <MentionPicture assetId={mention.assetId} />
                  <strong>@{mention.alias}</strong>
                  <span>{mention.name}</span>
                </button>
              ))}
            </div>
          )}
        </div>
      )}
    </div>
  )
}

function MentionPicture({ assetId }: { assetId: string | undefined }) {
  const { url } = useProjectFileImage(undefined, '', { assetId })
  return <span className="canvas-reference-picture">{url && <img src={url} alt="" />}</span>
}
