import { WindowDragRegion } from '../shell/frame/page-frame.tsx'
import './boot.css'

/** Nothing to see yet, but the window can already be moved. */
export function RouteLoading() {
  return (
    <main className="route-loading" aria-busy>
      <WindowDragRegion />
    </main>
  )
}
