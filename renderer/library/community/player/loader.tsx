import { useLayoutEffect, useRef } from 'react'
import { createLoaderAnimation, type LoaderAnimation } from './loader-animation.ts'

/** Covers the player while `loading`, and a moment longer so that it never flashes. The animation shows and hides it. */
export function CommunityLoader({ loading }: { loading: boolean }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const animation = useRef<LoaderAnimation>(undefined)
  useLayoutEffect(() => {
    animation.current = createLoaderAnimation(canvas.current!.parentElement!, canvas.current!)
    return animation.current.stop
  }, [])
  useLayoutEffect(() => {
    if (loading) animation.current!.start()
    else animation.current!.finish()
  }, [loading])
  return (
    <div className="community-loader" aria-hidden hidden>
      <canvas ref={canvas} />
    </div>
  )
}
