import { useRef, useState } from 'react'
import type { ExampleSummary } from '#shared/projects/examples.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { PlayIcon } from '../../ui/icons/icon-set.tsx'
import { createProject } from '../../widgets/project-list/create-project.ts'
import { ExamplePlayer } from './example-player.tsx'
import { RemixButton } from './remix-button.tsx'
import './home.css'
import './texts.ts'
import { exampleErrorText, useExampleCover } from './use-examples.ts'

interface ExampleGridProps {
  examples: readonly ExampleSummary[]
  onOpen: (projectId: string) => void
}

/** Games to play, and to make one's own. */
export function ExampleGrid({ examples, onOpen }: ExampleGridProps) {
  const [playing, setPlaying] = useState<ExampleSummary>()
  const playButton = useRef<HTMLButtonElement>(null)
  const { remixing, failure, remix } = useRemix(onOpen)
  const errorOf = (id: string) => (failure?.id === id ? failure.text : undefined)
  return (
    <>
      <div className="home-grid">
        {examples.map((example) => (
          <ExampleCard
            key={example.id}
            example={example}
            remixing={remixing}
            onRemix={() => remix(example)}
            onPlay={(button) => {
              playButton.current = button
              setPlaying(example)
            }}
          />
        ))}
      </div>
      {failure && failure.id !== playing?.id && (
        <p className="home-error" role="alert">
          {failure.text}
        </p>
      )}
      {playing && (
        <ExamplePlayer
          example={playing}
          remixing={remixing}
          error={errorOf(playing.id)}
          onRemix={() => remix(playing)}
          onClose={() => {
            setPlaying(undefined)
            playButton.current?.focus()
          }}
        />
      )}
    </>
  )
}

/** One remix at a time: it opens the new project, which unmounts this page. */
function useRemix(onOpen: (projectId: string) => void) {
  const { run, running: remixing, error } = useAction(exampleErrorText)
  const [lastId, setLastId] = useState('')
  const remix = ({ id, type, name }: ExampleSummary) =>
    run(async () => {
      setLastId(id)
      onOpen((await createProject({ type, exampleId: id, name })).id)
    }, id)
  const failure = error === undefined ? undefined : { id: lastId, text: error }
  return { remixing, failure, remix: (example: ExampleSummary) => void remix(example) }
}

interface ExampleCardProps {
  example: ExampleSummary
  remixing: string | undefined
  onPlay: (button: HTMLButtonElement) => void
  onRemix: () => void
}

function ExampleCard({ example, remixing, onPlay, onRemix }: ExampleCardProps) {
  const { id, name, description } = example
  const cover = useExampleCover(id)
  return (
    <article className="example-card">
      <button
        type="button"
        className="project-open"
        aria-label={t('examples.playName', { name })}
        title={description}
        onClick={({ currentTarget }) => onPlay(currentTarget)}
      >
        <span className="project-card-preview">
          {cover && <img src={cover} alt="" draggable={false} />}
          <span className="example-play">
            <PlayIcon size="sm" />
            {t('examples.play')}
          </span>
        </span>
        <span className="project-card-name">
          <span>{name}</span>
        </span>
      </button>
      <RemixButton example={example} remixing={remixing} onRemix={onRemix} />
    </article>
  )
}
