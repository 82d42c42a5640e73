import { createRoot } from 'react-dom/client'
import { desktopBridge } from '../client/desktop-bridge.ts'
import { chooseStartProject, pushAutoUpdatePreference } from '../client/general-preferences.ts'
import { initRuntimeService } from '../client/runtime-state.ts'
import { t } from '../i18n/translate.ts'
import { pageRoute, projectRoute } from '../navigation/hash-routes.ts'
import { pushNotificationPreferences } from '../notifications/desktop-notifications.ts'
import { AuthProvider } from '../start/sign-in/auth-provider.tsx'
import { ErrorBoundary } from '../ui/kit/error-boundary.tsx'
import { ToastProvider } from '../ui/overlays/toast.tsx'
import { TooltipLayer } from '../ui/overlays/tooltip-layer.tsx'
import { startUsageAnalytics } from '../usage-data/analytics.ts'
import { syncUsageDataConsent } from '../usage-data/consent.ts'
import { DesktopCloseGuard } from '../window/desktop-close-guard.tsx'
import { pushWindowMenuLabels } from '../window/menu-labels.ts'
import { DesktopWindowFrame } from '../window/window-frame.tsx'
import { App } from './application.tsx'
import { RuntimeNotice } from './runtime-notice.tsx'
import { applyStoredLook } from './stored-look.ts'
import './texts.ts'

const root = document.getElementById('root')
if (!root) throw new Error('Renderer root was not found')

openStartProject()
applyStoredLook() // before the first paint
pushWindowMenuLabels()
const [accountClient] = await Promise.all([
  openAccountService(),
  syncUsageDataConsent(),
  initRuntimeService(),
])
pushAutoUpdatePreference()
pushNotificationPreferences()
if (desktopBridge()?.platform === 'darwin') document.documentElement.classList.add('desktop-macos')

createRoot(root).render(
  // The notice stands outside what can fail, and everything stands inside what closes.
  <DesktopCloseGuard>
    <RuntimeNotice />
    <DesktopWindowFrame>
      <ErrorBoundary
        label={t('errorBoundary.label.application')}
        onHome={() => (window.location.hash = pageRoute('projects'))}
      >
        <AuthProvider client={accountClient}>
          <ToastProvider>
            <App />
            <TooltipLayer />
          </ToastProvider>
        </AuthProvider>
      </ErrorBoundary>
    </DesktopWindowFrame>
  </DesktopCloseGuard>,
)

requestIdleCallback(startUsageAnalytics, { timeout: 2000 })
// Whatever the person does first, they will soon write a prompt.
requestIdleCallback(() => void import('../composer/home/home-composer-box.tsx'))

/** Only a build that names one has an account service. */
async function openAccountService() {
  const { VITE_ACCOUNT_URL: url, VITE_ACCOUNT_KEY: key } = import.meta.env
  if (!url || !key) return undefined
  const { createAccountBackendClient } = await import('../start/sign-in/account-service.ts')
  return createAccountBackendClient(url, key)
}

/** Who wants to go on where they were doesn't come past Home. */
function openStartProject() {
  const projectId = ['', '#/'].includes(window.location.hash) ? chooseStartProject() : undefined
  if (projectId) history.replaceState(history.state, '', projectRoute(projectId))
}
