import { buildsWebPreview } from '#shared/projects/project-runtime.ts'
import { t } from '../../../i18n/translate.ts'
import { ErrorBoundary } from '../../../ui/behavior/error-boundary.tsx'
import { lazyPart } from '../../../ui/behavior/lazy-part.tsx'
import { useWindowState } from '../../window/use-project-window.ts'
import '../texts.ts'
import './game-panel.css'
import { PreviewStage } from './preview-stage.tsx'
import type { Game } from './use-game.ts'

const GameTuningPanel = lazyPart(
  async () => (await import('../tuning/game-tuning-panel.tsx')).GameTuningPanel,
)

interface GamePanelProps {
  game: Game
  /** The service isn't the one that the window was opened with. */
  pausedAfterRecovery: boolean
}

/** The running game, with what lies over it. */
export function GamePanel({ game, pausedAfterRecovery }: GamePanelProps) {
  const { project, view } = game
  const revision = useWindowState((state) => state.workspaceRevision)
  const announcedTuning = useWindowState((state) => state.tuning)
  return (
    <div className="coding-workspace-preview-panel">
      <ErrorBoundary label={t('errorBoundary.label.preview')} resetKey={view.url}>
        <PreviewStage game={game} revision={revision} pausedAfterRecovery={pausedAfterRecovery} />
      </ErrorBoundary>
      {view.picking.isOn && (
        <p className="preview-pick-hint" role="status">
          {t('workspace.pickHint')}
        </p>
      )}
      {game.drawer === 'tuning' && !buildsWebPreview(project) && (
        <GameTuningPanel
          projectId={project.id}
          previewReady={project.preview.status === 'ready'}
          announced={announcedTuning}
          revision={revision}
          onAskAgent={game.askAgent}
          onClose={() => game.setDrawer(undefined)}
        />
      )}
    </div>
  )
}
