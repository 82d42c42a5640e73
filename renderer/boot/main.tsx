import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { initRuntimeService } from '../client/runtime-state.ts'
import { ToastProvider } from '../ui/overlays/toast.tsx'
import { TooltipLayer } from '../ui/overlays/tooltip-layer.tsx'
import { Application } from './application.tsx'
import { applyStoredLook } from './stored-look.ts'

const root = document.getElementById('root')
if (!root) throw new Error('Renderer root was not found')

applyStoredLook() // before the first paint
await initRuntimeService()
createRoot(root).render(
  <StrictMode>
    <ToastProvider>
      <Application />
    </ToastProvider>
    <TooltipLayer />
  </StrictMode>,
)
