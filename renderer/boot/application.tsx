import { AgentNoticeProvider } from '../attention/attention-provider.tsx'
import { CommandMenu } from '../command-menu/command-menu.tsx'
import { GameRecordingToasts } from '../game-windows/game-recording-controls.tsx'
import { useAppNavigation } from '../navigation/app-navigation.ts'
import { MissingPagesContext } from '../navigation/missing-pages.ts'
import { AppRoutes } from './app-routes.tsx'
import { missingPages } from './pages.ts'

/** The pages, and what stands beside all of them. */
export function App() {
  const navigation = useAppNavigation()
  return (
    <AgentNoticeProvider>
      <MissingPagesContext value={missingPages}>
        <AppRoutes navigation={navigation} />
        <CommandMenu navigate={navigation.navigate} />
        <GameRecordingToasts />
      </MissingPagesContext>
    </AgentNoticeProvider>
  )
}
