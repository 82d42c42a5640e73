/*
 * Starts the kit page. The sample service and the stored look are set up before the first render,
 * so that components find both.
 */
import { createRoot } from 'react-dom/client'
import { applyStoredLook } from '../../boot/stored-look.ts'
import { ToastProvider } from '../overlays/toast.tsx'
import { TooltipLayer } from '../overlays/tooltip-layer.tsx'
import { KitPage } from './kit-page.tsx'
import { answerAsService } from './sample-service.ts'

answerAsService()
applyStoredLook()
createRoot(document.getElementById('root')!).render(
  <ToastProvider>
    <KitPage />
    <TooltipLayer />
  </ToastProvider>,
)
