import {
  gameTuningValue,
  type GameTuningItem,
  type GameTuningState,
  type GameTuningValue,
} from '#shared/preview/game-tuning.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { GameTuningError, readGameTuning, writeGameTuning, type TuningRead } from './tuning-file.ts'

type Project = Pick<ProjectRecord, 'id' | 'workspacePath'>
type Values = Record<string, GameTuningValue>

interface Listener {
  /** Gives every page of the project's game the values that it should use. */
  push(project: Project, values: Values): void
  publish(project: Project, state: GameTuningState): void
}

interface Tuning {
  isLoaded: boolean
  file: GameTuningState['file']
  error: string | undefined
  values: GameTuningItem[]
  draft: Map<string, GameTuningValue>
  connected: boolean
  sequence: number
  /** The last published state, without its sequence number. */
  published: string
  /** Values that the person moved while a save runs. */
  moved: Map<string, GameTuningValue> | undefined
}

/** Live tuning of the projects' games. Drafts last while the service runs; only saving keeps them. */
export class GameTuning {
  #listener: Listener
  #projects = new Map<string, Tuning>()
  #queue = new KeyedQueue()
  /** Starts at the current time, so that it keeps rising across restarts. */
  #sequence = Date.now()

  constructor(listener: Listener) {
    this.#listener = listener
  }

  async state(project: Project): Promise<GameTuningState> {
    await this.refresh(project)
    return stateOf(this.#of(project))
  }

  /** Reads the file again, after someone may have changed it. */
  refresh(project: Project): Promise<void> {
    return this.#queue.run(project.id, async () => {
      const read = await readGameTuning(project.workspacePath)
      applyRead(this.#of(project), read)
      this.#announce(project)
    })
  }

  /** Sets draft values; `null` goes back to the saved one. */
  async setDraft(project: Project, changes: Record<string, unknown>): Promise<GameTuningState> {
    if (!this.#of(project).isLoaded) await this.refresh(project)
    const tuning = this.#of(project)
    for (const [id, change] of Object.entries(changes)) {
      const item = tuning.values.find((value) => value.id === id)
      if (!item) {
        tuning.draft.delete(id)
        continue
      }
      setDraftValue(tuning, item, change)
      tuning.moved?.set(id, tuning.draft.get(id) ?? item.value)
    }
    this.#announce(project)
    return stateOf(tuning)
  }

  /** Writes the drafts into the file. `write` runs the change so that it can be undone, and gives back its result. */
  save<T>(project: Project, write: (change: () => Promise<void>) => Promise<T>): Promise<T> {
    return this.#queue.run(project.id, async () => {
      const tuning = this.#of(project)
      const saving = new Map(tuning.draft)
      const moved = (tuning.moved = new Map<string, GameTuningValue>())
      let saved: TuningRead | undefined
      let result: T
      try {
        result = await write(async () => {
          saved = await saveValues(project.workspacePath, saving)
        })
      } finally {
        tuning.moved = undefined
      }
      if (saved) {
        for (const id of saving.keys()) tuning.draft.delete(id)
        applyRead(tuning, saved)
        for (const [id, value] of moved) {
          const item = tuning.values.find((candidate) => candidate.id === id)
          if (item) setDraftValue(tuning, item, value)
        }
        this.#announce(project)
      }
      return result
    })
  }

  /** Whether a page's game takes values now. */
  setConnected(project: Project, connected: boolean) {
    const tuning = this.#of(project)
    if (tuning.connected === connected) return
    tuning.connected = connected
    this.#announce(project)
  }

  forget({ id }: Pick<Project, 'id'>) {
    this.#projects.delete(id)
  }

  #of({ id }: Project): Tuning {
    let tuning = this.#projects.get(id)
    if (!tuning) {
      tuning = {
        isLoaded: false,
        file: undefined,
        error: undefined,
        values: [],
        draft: new Map(),
        connected: false,
        sequence: 0,
        published: '',
        moved: undefined,
      }
      this.#projects.set(id, tuning)
    }
    return tuning
  }

  #announce(project: Project) {
    const tuning = this.#of(project)
    tuning.sequence = ++this.#sequence
    const state = stateOf(tuning)
    const inUse = state.values.map((item) => [item.id, gameTuningValue(state, item)])
    this.#listener.push(project, Object.fromEntries(inUse))

    const published = JSON.stringify({ ...state, sequence: 0 })
    if (published === tuning.published) return
    tuning.published = published
    this.#listener.publish(project, state)
  }
}

function stateOf({ sequence, file, values, draft, error, connected }: Tuning): GameTuningState {
  return {
    sequence,
    ...(file && { file }),
    values: structuredClone(values),
    draft: Object.fromEntries(draft),
    ...(error !== undefined && { error }),
    connected,
  }
}

/** Applies a fresh read of the file. An invalid file leaves the current values in place. */
function applyRead(tuning: Tuning, { file, error, values }: TuningRead) {
  tuning.isLoaded = true
  tuning.file = file
  tuning.error = error
  if (error !== undefined) return
  tuning.values = values
  for (const [id, value] of tuning.draft) {
    const item = values.find((candidate) => candidate.id === id)
    if (item) setDraftValue(tuning, item, value)
    else tuning.draft.delete(id)
  }
}

async function saveValues(workspace: string, drafts: Map<string, GameTuningValue>): Promise<TuningRead> {
  const read = await readGameTuning(workspace)
  if (!read.document) throw new GameTuningError(read.error ?? 'There is no tuning file.')
  // The file may have other ranges and kinds of values by now.
  const values = read.values.map((item, index) => {
    const value = fitted(item, drafts.get(item.id))
    if (value === undefined) return item
    read.document.values[index]!.value = value
    return { ...item, value } as GameTuningItem
  })
  await writeGameTuning(workspace, read)
  return { ...read, values }
}

function setDraftValue({ draft }: Tuning, item: GameTuningItem, value: unknown) {
  const next = fitted(item, value)
  if (next === undefined || next === item.value) draft.delete(item.id)
  else draft.set(item.id, next)
}

/** The value clamped to the item's range, or `undefined` when its type is wrong. */
function fitted(item: GameTuningItem, value: unknown): GameTuningValue | undefined {
  if (typeof item.value === 'boolean') return typeof value === 'boolean' ? value : undefined
  if (typeof value !== 'number' || Number.isNaN(value) || !('min' in item)) return undefined
  return Math.min(Math.max(value, item.min), item.max)
}
