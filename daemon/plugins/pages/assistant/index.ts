import { rm } from 'node:fs/promises'
import type { PluginAssistantEntry, PluginAssistantResult } from '#shared/plugins/pages/plugin-assistant.ts'
import { assertReadsImages, type PluginModels } from '../../../text/plugin-models.ts'
import { runAgentTurn } from './agent-run.ts'
import { runModelLoop } from './model-loop.ts'
import { PluginAssistantError, type AssistantRun, type RunRecord } from './run.ts'
import { readThread, threadPath, writeThread, type PanelRef } from './threads.ts'

/** Runs the assistants of plugins' panels, one run at a time for each panel, and keeps their conversations. */
export class PluginAssistant {
  #directory: string
  #models: PluginModels
  /** By thread file. */
  #running = new Map<string, { signal: AbortSignal; ended: Promise<unknown> }>()

  constructor({ directory, models }: { directory: string; models: PluginModels }) {
    this.#directory = directory
    this.#models = models
  }

  async history(panel: PanelRef): Promise<PluginAssistantEntry[]> {
    return (await readThread(threadPath(this.#directory, panel))).entries
  }

  async clear(panel: PanelRef): Promise<void> {
    const path = threadPath(this.#directory, panel)
    await this.#stoppedRunEnded(path)
    if (this.#running.has(path))
      throw new PluginAssistantError('The assistant is still answering. Stop it first.', 409)
    await rm(path, { force: true })
  }

  async run(run: AssistantRun): Promise<PluginAssistantResult> {
    const path = threadPath(this.#directory, run)
    await this.#stoppedRunEnded(path)
    if (this.#running.has(path))
      throw new PluginAssistantError(
        'The assistant is still answering in this panel. Wait for it, or stop it.',
        409,
      )
    const running = this.#run(path, run).finally(() => this.#running.delete(path))
    this.#running.set(path, { signal: run.signal, ended: running.catch(() => {}) })
    return running
  }

  /** A run that was stopped still writes what it did. */
  async settled(): Promise<void> {
    await Promise.all([...this.#running.values()].map(({ ended }) => ended))
  }

  /** A page hears of its stop at once, and may clear or send again while that run is still writing its thread. */
  async #stoppedRunEnded(path: string) {
    const running = this.#running.get(path)
    if (running?.signal.aborted) await running.ended
  }

  async #run(path: string, run: AssistantRun) {
    const models = this.#models
    const { text, images, model: wanted } = run.request
    // First, so that a conversation which can't be read is never written over.
    const thread = await readThread(path)
    const chosen = await models.choose(run.workspacePath, wanted)
    if (images) assertReadsImages(chosen)

    const asked = {
      role: 'user' as const,
      text,
      ...(images && { images: images.length }),
      at: new Date().toISOString(),
    }
    const record: RunRecord = { steps: [] }
    try {
      return await (chosen.kind === 'agent'
        ? runAgentTurn(run, { models, model: chosen.model, thread, record })
        : runModelLoop(run, { models, model: chosen.model, kept: thread.entries, record }))
    } finally {
      if (record.steps.length > 0)
        await writeThread(path, run, [...thread.entries, asked, ...record.steps], record.session)
    }
  }
}
