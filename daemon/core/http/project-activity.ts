/*
 * Pushes activity snapshots as JSON to the joined streams and remembers the text that each was
 * sent last. `join` sends one at once, and `changed` schedules one for all streams.
 */
import type { ActivitySnapshot } from '#shared/projects/project-activity.ts'
import type { EventStream } from './event-stream.ts'

/** Sends a snapshot of all projects' activity to the open streams. Changes of the same tick are batched. */
export class ProjectActivity {
  readonly snapshot: () => ActivitySnapshot
  #streams = new Map<EventStream, string>()
  #isDue = false

  constructor(snapshot: () => ActivitySnapshot) {
    this.snapshot = snapshot
  }

  join(stream: EventStream): () => void {
    this.#streams.set(stream, '')
    this.#send(stream, JSON.stringify(this.snapshot()))
    return () => this.#streams.delete(stream)
  }

  changed() {
    if (this.#isDue || this.#streams.size === 0) return
    this.#isDue = true
    setImmediate(() => {
      // Reset before the snapshot is taken, so that a change from then on schedules another.
      this.#isDue = false
      if (this.#streams.size === 0) return
      const text = JSON.stringify(this.snapshot())
      for (const stream of this.#streams.keys()) this.#send(stream, text)
    })
  }

  #send(stream: EventStream, text: string) {
    // A stream that joined between `changed` and its batch may already have this text.
    if (this.#streams.get(stream) === text) return
    this.#streams.set(stream, text)
    stream.sendText(text, 'activity')
  }
}
