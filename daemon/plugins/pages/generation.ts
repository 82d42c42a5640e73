/*
 * Runs a plugin page's request for images or audio through the tool runner and returns the results
 * as base64 text. A request first takes a place under the plugin's limits, then runs, is logged,
 * has its files read and is removed from the runner. The place is given back however the request
 * ends, and cancellations and tool failures become errors with an HTTP status.
 */
import { errorMessage } from '#shared/core/error-message.ts'
import type { ToolRun, ToolRunFile } from '#shared/media/tool-run.ts'
import {
  PLUGIN_GENERATION_LIMITS,
  type PluginGenerationRequest,
  type PluginGenerationResult,
} from '#shared/plugins/pages/plugin-generation.ts'
import { PluginLimits } from '../../core/plugin-limits.ts'
import { ToolRunError } from '../../media/media-error.ts'
import type { ToolRunner } from '../../tools/runner/index.ts'
import type { ToolRequest } from '../../tools/runner/tool-request.ts'

const REFUSALS = {
  concurrent: `A plugin makes at most ${PLUGIN_GENERATION_LIMITS.concurrent} things at once. Wait for one to finish.`,
  perMinute: `A plugin makes at most ${PLUGIN_GENERATION_LIMITS.perMinute} things a minute. Wait a moment.`,
}

export class PluginGenerationError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode: number, options?: ErrorOptions) {
    super(message, options)
    this.statusCode = statusCode
  }
}

interface Options {
  tools: Pick<ToolRunner, 'run' | 'file' | 'removeRun'>
  /** Adds a line to a plugin's log. */
  log: (plugin: string, text: string) => void
}

/** Makes images and audio for plugins' pages the way the application's own generation does, a few at a time. */
export class PluginGeneration {
  #options: Options
  /**
   * The counts belong to this instance, so callers must share it for the limits to hold.
   */
  #limits = new PluginLimits(PLUGIN_GENERATION_LIMITS)

  constructor(options: Options) {
    this.#options = options
  }

  /** The files go back as data; the page decides what the project keeps. */
  async generate(
    plugin: string,
    projectId: string,
    request: PluginGenerationRequest,
    signal: AbortSignal,
  ): Promise<PluginGenerationResult> {
    const { tools, log } = this.#options
    const admission = this.#limits.take(plugin)
    // Thrown before the `try`, so a refused request never releases a place it didn't get.
    if (!admission.ok) throw new PluginGenerationError(REFUSALS[admission.reached], 429)
    const isAudio = request.media === 'audio'
    let run: ToolRun | undefined
    try {
      run = await tools.run(`generate-${request.media}`, toolRequest(request), signal, projectId)
      const { id, model } = run
      // Files with any other role are neither counted nor returned. Two files without a role are
      // logged as `2 images`.
      const outputs = run.files.filter(({ role }) => role === undefined || role === 'audio')
      const made = isAudio ? 'audio' : `${outputs.length} ${outputs.length === 1 ? 'image' : 'images'}`
      log(plugin, `Made ${made}${model ? ` with ${model.provider}/${model.id}` : ''}`)
      const files = await Promise.all(outputs.map((output) => this.#read(id, output)))
      return { ...(model && { model }), files }
    } catch (cause) {
      const ending = signal.aborted ? 'stopped' : `failed: ${errorMessage(cause)}`
      // With a run, the log already has its `Made` line, so only a request that ended earlier is
      // logged here.
      if (!run) log(plugin, `Making ${isAudio ? 'audio' : 'an image'}: ${ending}`)
      // Checked first, because a cancelled run may also surface as a tool error.
      if (signal.aborted) throw new PluginGenerationError('Cancelled', 409, { cause })
      if (cause instanceof ToolRunError)
        throw new PluginGenerationError(cause.message, cause.statusCode, { cause })
      throw cause
    } finally {
      // The files must have been read by now, since the run goes away here. A failed removal is
      // ignored so that it can't replace the result or the original error.
      if (run) await tools.removeRun(run.id).catch(() => {})
      admission.release()
    }
  }

  async #read(runId: string, { name }: ToolRunFile) {
    const file = await this.#options.tools.file(runId, name)
    if (!file) throw new PluginGenerationError("What the model made couldn't be read", 502)
    return { name, type: file.mediaType, data: Buffer.from(file.bytes).toString('base64') }
  }
}

function toolRequest(request: PluginGenerationRequest): ToolRequest {
  if (request.media === 'audio') {
    const { media: _media, ...input } = request
    return input
  }
  // `model` and `images` take the runner's names, and are left out rather than passed as undefined
  // when absent.
  const { media: _media, model, images, ...input } = request
  return {
    ...input,
    ...(model && { imageModel: model }),
    ...(images && { images: images.map(({ type, data }) => ({ mediaType: type, data })) }),
  }
}
