import { useEffect, useId, useRef, useState } from 'react'
import { colorMatrixValues } from '#shared/preview/preview-filter.ts'
import { PAGE_LEFT_MESSAGE } from '#shared/preview/preview-page.ts'
import { classes } from '../../../ui/kit/classes.ts'
import type { PreviewFilter } from './preview-devices.ts'

/** A loaded game has drawn its first picture by then. */
const FIRST_PICTURE = 150

interface GameFrameProps {
  url: string
  title: string
  filter: PreviewFilter | undefined
  onLoaded: (frame: HTMLIFrameElement) => void
}

/** The game in a frame of this page, for a window without a shell's own view of it. */
export function GameFrame({ url, title, filter, onLoaded }: GameFrameProps) {
  const filterId = useId()
  const frame = useRef<HTMLIFrameElement>(null)
  // White behind the game, as in a browser, would flash in dark mode while the game's own colours are on their way.
  const [state, setState] = useState<'loading' | 'loaded' | 'drawn'>('loading')
  useEffect(() => {
    if (state !== 'loaded') return
    const timer = setTimeout(() => setState('drawn'), FIRST_PICTURE)
    return () => clearTimeout(timer)
  }, [state])
  useEffect(() => {
    const listen = ({ source, data }: MessageEvent) => {
      if (data === PAGE_LEFT_MESSAGE && source === frame.current?.contentWindow) setState('loading')
    }
    window.addEventListener('message', listen)
    return () => window.removeEventListener('message', listen)
  }, [])
  return (
    <>
      {filter && (
        <svg className="preview-filter" aria-hidden>
          <filter id={filterId} colorInterpolationFilters={filter.colorSpace}>
            <feColorMatrix type="matrix" values={colorMatrixValues(filter)} />
          </filter>
        </svg>
      )}
      <iframe
        ref={frame}
        className={classes('preview-frame', state === 'drawn' && 'is-drawn')}
        title={title}
        src={url}
        sandbox="allow-downloads allow-forms allow-modals allow-pointer-lock allow-same-origin allow-scripts"
        allow="gamepad; clipboard-write; focus-without-user-activation 'none'"
        style={filter && { filter: `url("#${filterId}")` }}
        onLoad={({ currentTarget }) => {
          setState('loaded')
          onLoaded(currentTarget)
        }}
      />
    </>
  )
}
