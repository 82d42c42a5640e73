/*
 * Gives a native page its place in the panel and keeps a `NativeViewOcclusion` for that element.
 * The keeper works through the store's operations and can hand back a still image, which is shown
 * inside the element.
 */
import { useEffect, useRef, useState } from 'react'
import { NativeViewOcclusion } from '../play/native-view-occlusion.ts'
import { visibleClientRect } from '../play/visible-client-rect.ts'
import type { BrowserStore } from './browser-store.ts'

/** Where the shell lays the selected tab's page over the window. */
export function NativePage({ browser, visible }: { browser: BrowserStore; visible: boolean }) {
  const element = useRef<HTMLDivElement>(null)
  const occlusion = useRef<NativeViewOcclusion>(undefined)
  const [still, setStill] = useState<string>()
  useEffect(() => {
    const host = element.current!
    const operations = {
      capture: () => browser.bridge.capture(browser.projectId),
      layout: browser.layout,
      detach: () => browser.layout(visibleClientRect(host, false)), // the tabs live on, for as long as the panel does
    }
    const keeper = (occlusion.current = new NativeViewOcclusion(host, operations, setStill))
    return () => keeper.end()
  }, [browser])
  // Must stay below the effect that creates the keeper, because effects run in order. `browser` is
  // a dependency because a new keeper has to be told `wanted` again.
  useEffect(() => {
    occlusion.current!.wanted = visible
  }, [browser, visible])

  return (
    <div ref={element} className="browser-page" data-native-view>
      {still && <img className="browser-page-still" src={still} alt="" />}
    </div>
  )
}
