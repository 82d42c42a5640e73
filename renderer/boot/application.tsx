/*
 * Creates the one navigation object and shares it with the page title, the routes and the command
 * menu, so that all of them follow the same address. The notice provider wraps the pages and both
 * overlays.
 */
import { useAppNavigation } from '../navigation/app-navigation.ts'
import { usePageTitle } from '../navigation/page-title.ts'
import { CommandMenu } from '../shell/command-menu/command-menu.tsx'
import { AgentNoticeProvider } from '../widgets/attention/attention-provider.tsx'
import { GameRecordingToasts } from '../widgets/recording/game-recording-controls.tsx'
import { AppRoutes } from './app-routes.tsx'

/** The pages, and the providers and overlays that they share. */
export function App() {
  const navigation = useAppNavigation()
  usePageTitle(navigation.route)
  return (
    <AgentNoticeProvider>
      <AppRoutes navigation={navigation} />
      <CommandMenu navigate={navigation.navigate} />
      <GameRecordingToasts />
    </AgentNoticeProvider>
  )
}
