import { useEffect, useRef, useState, type FormEvent } from 'react'
import { t } from '../../../i18n/translate.ts'
import { CheckIcon, ChevronDownIcon, SearchIcon } from '../../../ui/icons/icon-set.tsx'
import { PlainButton } from '../../../ui/kit/button.tsx'
import { TextInput } from '../../../ui/kit/fields.tsx'
import { Popover } from '../../../ui/overlays/popover.tsx'
import '../texts.ts'
import { normalizePreviewPath } from './page-tracking.ts'

interface PreviewPagePickerProps {
  path: string
  paths: readonly string[]
  disabled: boolean
  onNavigate: (path: string) => void
}

/** The game's page, once the game has more than one. */
export function PreviewPagePicker({ path, paths, disabled, onNavigate }: PreviewPagePickerProps) {
  const trigger = useRef<HTMLButtonElement>(null)
  const [isOpen, setOpen] = useState(false)
  if (disabled && isOpen) setOpen(false)
  if (path === '/' && paths.every((known) => known === '/')) return null
  return (
    <>
      <PlainButton
        ref={trigger}
        className="preview-location"
        title={path}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        disabled={disabled}
        onClick={() => setOpen(!isOpen)}
      >
        <span>{path}</span>
        <ChevronDownIcon size="xs" />
      </PlainButton>
      <Popover
        open={isOpen}
        onClose={() => setOpen(false)}
        anchor={trigger}
        className="preview-pages"
        label={t('workspace.previewPages')}
      >
        <PageChoice
          path={path}
          paths={paths}
          onChoose={(chosen) => {
            onNavigate(chosen)
            setOpen(false)
            trigger.current!.focus()
          }}
        />
      </Popover>
    </>
  )
}

interface PageChoiceProps {
  path: string
  paths: readonly string[]
  onChoose: (path: string) => void
}

/** The known pages, and whatever page the person types. */
function PageChoice({ path, paths, onChoose }: PageChoiceProps) {
  const input = useRef<HTMLInputElement>(null)
  const [search, setSearch] = useState('')
  useEffect(() => input.current!.focus(), [])

  const wanted = search.trim()
  const matching = paths.filter((known) => known.toLowerCase().includes(wanted.toLowerCase()))
  const typed = normalizePreviewPath(search)
  const listed = wanted && !matching.includes(typed) ? [...matching, typed] : matching
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (wanted) onChoose(typed)
  }
  return (
    <>
      <form onSubmit={submit}>
        <TextInput
          ref={input}
          size="sm"
          value={search}
          aria-label={t('workspace.findPage')}
          placeholder={t('workspace.findPage')}
          prefix={<SearchIcon size="sm" />}
          onChange={({ target }) => setSearch(target.value)}
        />
      </form>
      <div className="preview-page-list">
        {listed.map((page) => (
          <button
            key={page}
            type="button"
            className="ui-option"
            aria-current={page === path ? 'page' : undefined}
            onClick={() => onChoose(page)}
          >
            <span className="ui-option-text">{page}</span>
            {page === path && <CheckIcon size="sm" />}
          </button>
        ))}
      </div>
    </>
  )
}
