/*
 * Takes a project's recording from start through saving to idle, and publishes each change of
 * state to the interface. A start marks the player as preparing and then hands its contents to the
 * recorder, whose `outcome` promise later settles the state. One private method publishes every
 * state and stores it too, so what `state()` answers matches what was last announced. A recording
 * that the project refused is kept in memory, and turns idle into "unsaved" until it is offered
 * again or a newer refusal replaces it.
 */
import { errorMessage } from '#shared/core/error-message.ts'
import type { GameRecordingState } from '#shared/desktop/bridge.ts'
import { GAME_RECORDING_MAX_SECONDS, type SavedGameRecording } from '#shared/game/game-recording.ts'
import { UnsavedRecordingError, type GameRecorder, type RecordingFile } from './game-recorder.ts'
import type { WebGamePlayerWindows } from './player/index.ts'

interface Needs {
  recorder: Pick<GameRecorder, 'start' | 'stop' | 'save' | 'isRecording'>
  player: Pick<WebGamePlayerWindows, 'recordingTarget' | 'setRecording'>
  onState(state: GameRecordingState): void
}

/** The recordings that the person makes of their game, by project, as the interface sees them. */
export class PersonRecordings {
  #needs: Needs
  /** A project without an entry is idle. */
  #gameRecordings = new Map<string, GameRecordingState>()
  /**
   * Projects whose start is still pending. They have no published state for it yet, so this set is
   * what makes a second start return quietly.
   */
  #gameRecordingStarts = new Set<string>()
  /** By project, the last recording that it refused. */
  #unsaved = new Map<string, RecordingFile>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  state(projectId: string): GameRecordingState {
    return this.#gameRecordings.get(projectId) ?? { projectId, status: 'idle' }
  }

  /** Resolves once frames are being recorded. How the recording ends is published as a state. */
  async startGameRecording(projectId: string) {
    if (this.#gameRecordingStarts.has(projectId)) return
    if (this.#needs.recorder.isRecording(projectId) || this.state(projectId).status === 'saving')
      throw new Error('This game is already recording.')
    const { outcome } = await this.#startRecorder(projectId)
    // The recorder may already have begun to save while the start was pending. Publishing
    // "recording" now would overwrite that later state.
    if (this.state(projectId).status !== 'saving') {
      void this.#needs.player.setRecording(projectId, 'running')
      this.#publish({
        projectId,
        status: 'recording',
        startedAt: Date.now(),
        maxSeconds: GAME_RECORDING_MAX_SECONDS,
      })
    }
    // Not awaited, since the outcome settles only when the recording is over.
    void this.#ended(projectId, outcome).then(() => this.#needs.player.setRecording(projectId, undefined))
  }

  /** Offers the project once more what it refused. */
  async saveGameRecording(projectId: string) {
    const file = this.#unsaved.get(projectId)
    if (!file) return
    // Taken out before the save, so that a second call finds nothing and a success ends as idle,
    // not "unsaved". Another refusal puts the file back.
    this.#unsaved.delete(projectId)
    this.#publish({ projectId, status: 'saving' })
    await this.#ended(projectId, this.#needs.recorder.save(file, projectId))
  }

  /** The shortcut in the game. */
  toggle(projectId: string) {
    const { recorder } = this.#needs
    if (recorder.isRecording(projectId)) recorder.stop(projectId)
    else this.startGameRecording(projectId).catch((error: unknown) => this.#failed(projectId, error))
  }

  /** The recorder stops a recording. An agent's has an id that is no project's, and isn't published. */
  saving(id: string) {
    // During a start the map may have no entry yet, so the pending starts count as well.
    if (this.#gameRecordings.has(id) || this.#gameRecordingStarts.has(id))
      this.#publish({ projectId: id, status: 'saving' })
  }

  async #startRecorder(projectId: string) {
    const { recorder, player } = this.#needs
    this.#gameRecordingStarts.add(projectId)
    try {
      const { contents, title } = await player.recordingTarget(projectId)
      await player.setRecording(projectId, 'preparing')
      return await recorder.start(projectId, contents, {
        title,
        maxSeconds: GAME_RECORDING_MAX_SECONDS,
        projectId,
      })
    } catch (error) {
      void player.setRecording(projectId, undefined)
      // The caller gets the error itself. A state is published only to replace one that is already
      // there, such as "saving".
      if (this.#gameRecordings.has(projectId)) this.#publish({ projectId, status: 'idle' })
      throw error
    } finally {
      this.#gameRecordingStarts.delete(projectId)
    }
  }

  #ended(projectId: string, outcome: Promise<SavedGameRecording>) {
    return outcome.then(
      (saved) => this.#publish({ projectId, status: 'idle', saved }),
      (error: unknown) => this.#failed(projectId, error),
    )
  }

  #failed(projectId: string, error: unknown) {
    if (error instanceof UnsavedRecordingError) this.#unsaved.set(projectId, error.file)
    this.#publish({ projectId, status: 'idle', error: errorMessage(error) })
  }

  #publish(state: GameRecordingState) {
    const { projectId } = state
    // An "unsaved" state skips the deletion below and stays in the map, still carrying any `error`
    // or `saved`.
    if (state.status === 'idle' && this.#unsaved.has(projectId)) state = { ...state, status: 'unsaved' }
    if (state.status === 'idle') this.#gameRecordings.delete(projectId)
    else this.#gameRecordings.set(projectId, state)
    this.#needs.onState(state)
  }
}
