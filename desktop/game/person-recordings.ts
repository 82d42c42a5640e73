import { errorMessage } from '#shared/core/error-message.ts'
import type { GameRecordingState } from '#shared/desktop/bridge.ts'
import { GAME_RECORDING_MAX_SECONDS } from '#shared/game/game-recording.ts'
import type { GameRecorder } from './game-recorder.ts'
import type { WebGamePlayerWindows } from './player/index.ts'

interface Needs {
  recorder: Pick<GameRecorder, 'start' | 'stop' | 'isRecording'>
  player: Pick<WebGamePlayerWindows, 'recordingTarget' | 'setRecording'>
  onState(state: GameRecordingState): void
}

/** The recordings that the person makes of their game, by project, as the interface sees them. */
export class PersonRecordings {
  #needs: Needs
  /** A project without an entry is idle. */
  #gameRecordings = new Map<string, GameRecordingState>()
  #gameRecordingStarts = new Set<string>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  state(projectId: string): GameRecordingState {
    return this.#gameRecordings.get(projectId) ?? { projectId, status: 'idle' }
  }

  /** Resolves once frames are being recorded. How the recording ends is published as a state. */
  async startGameRecording(projectId: string) {
    if (this.#gameRecordingStarts.has(projectId)) return
    if (this.#needs.recorder.isRecording(projectId)) throw new Error('This game is already recording.')
    const { outcome } = await this.#startRecorder(projectId)
    if (this.state(projectId).status !== 'saving') {
      this.#publish({
        projectId,
        status: 'recording',
        startedAt: Date.now(),
        maxSeconds: GAME_RECORDING_MAX_SECONDS,
      })
    }
    void outcome
      .then(
        (saved) => this.#publish({ projectId, status: 'idle', saved }),
        (error: unknown) => this.#failed(projectId, error),
      )
      .then(() => this.#needs.player.setRecording(projectId, false))
  }

  /** The shortcut in the game. */
  toggle(projectId: string) {
    const { recorder } = this.#needs
    if (recorder.isRecording(projectId)) recorder.stop(projectId)
    else this.startGameRecording(projectId).catch((error: unknown) => this.#failed(projectId, error))
  }

  /** The recorder stops a recording. An agent's has an id that is no project's, and isn't published. */
  saving(id: string) {
    if (this.#gameRecordings.has(id) || this.#gameRecordingStarts.has(id))
      this.#publish({ projectId: id, status: 'saving' })
  }

  async #startRecorder(projectId: string) {
    const { recorder, player } = this.#needs
    this.#gameRecordingStarts.add(projectId)
    try {
      const { contents, title } = await player.recordingTarget(projectId)
      await player.setRecording(projectId, true)
      return await recorder.start(projectId, contents, {
        title,
        maxSeconds: GAME_RECORDING_MAX_SECONDS,
        projectId,
      })
    } catch (error) {
      void player.setRecording(projectId, false)
      if (this.#gameRecordings.has(projectId)) this.#publish({ projectId, status: 'idle' })
      throw error
    } finally {
      this.#gameRecordingStarts.delete(projectId)
    }
  }

  #failed(projectId: string, error: unknown) {
    this.#publish({ projectId, status: 'idle', error: errorMessage(error) })
  }

  #publish(state: GameRecordingState) {
    if (state.status === 'idle') this.#gameRecordings.delete(state.projectId)
    else this.#gameRecordings.set(state.projectId, state)
    this.#needs.onState(state)
  }
}
