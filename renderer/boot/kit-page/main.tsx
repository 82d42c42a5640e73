import { createRoot } from 'react-dom/client'
import { ToastProvider } from '../../ui/overlays/toast.tsx'
import { TooltipLayer } from '../../ui/overlays/tooltip-layer.tsx'
import { keepFocusFromButtons } from '../button-focus.ts'
import { applyStoredLook } from '../stored-look.ts'
import { KitPage } from './kit-page.tsx'
import { answerAsService } from './sample-service.ts'

answerAsService()
applyStoredLook()
keepFocusFromButtons()
createRoot(document.getElementById('root')!).render(
  <ToastProvider>
    <KitPage />
    <TooltipLayer />
  </ToastProvider>,
)
