import { mkdtempDisposable, realpath, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import {
  canvasNodeInputs,
  pluginParams,
  type CanvasNodeInput,
  type CanvasNodeInputKind,
  type PluginParam,
  type PluginParamValue,
} from '#shared/canvas/canvas-plugin-nodes.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { sizeText } from '#shared/core/limit-text.ts'
import { asRecord } from '#shared/core/record.ts'
import { mediaFileInfo, type MediaKind } from '#shared/media/media-files.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isInside } from '../../core/files/contained-path.ts'
import type { MediaProjects } from '../../media/files/project-media.ts'
import { CanvasError } from '../../projects/canvas-files.ts'

export const CANVAS_NODE_OUTPUT_MAX_BYTES = 512 * 1024 * 1024
export const CANVAS_NODE_TEXT_MAX_LENGTH = 100_000
const OUTPUT_NAMES = { model: 'a 3D model', image: 'an image', audio: 'an audio', video: 'a video' }

/** A file's `path` is absolute. */
export type PluginInput =
  | { type: 'text'; text: string }
  | { type: MediaKind; path: string; contentType: string }

interface PluginRunRequest {
  /** "publisher/name:node". */
  node: string
  params: Record<string, PluginParamValue>
  inputs: Record<string, PluginInput[]>
}

interface CanvasNodeDefinition {
  inputs?: readonly CanvasNodeInput[]
  params?: Readonly<Record<string, PluginParam>>
  output: CanvasNodeInputKind
}

/** What the plugins' native gate does for the canvas. */
export interface NativeCanvasNodes {
  /** Calls the node's handler with what `prepare` gives, and returns what `result` makes of its answer. */
  runCanvasNode<Result>(
    node: string,
    run: {
      workspace: string
      signal: AbortSignal
      /** `english` gives one of the plugin's declared titles in English. */
      prepare: (definition: CanvasNodeDefinition, english: (title: string) => string) => object
      result: (answer: unknown, definition: CanvasNodeDefinition) => Promise<Result>
    },
  ): Promise<Result>
  /** `package` is the version and digest that the project uses; `inputs` are the ids that this version declares. */
  canvasNodePackage(node: string, workspace: string): Promise<{ package: string; inputs: string[] }>
}

export type CanvasPluginRunner = ReturnType<typeof canvasPluginRunner>

/** Gives a plugin's node checked input and an empty folder, and turns its answer into a text or a project file. */
export function canvasPluginRunner({
  native,
  projects,
}: {
  native: NativeCanvasNodes
  projects: MediaProjects
}) {
  return {
    /** Returns `undefined` when the project can't use the plugin; running it then says why. */
    describe: (project: ProjectRecord, node: string) =>
      native.canvasNodePackage(node, project.workspacePath).catch(() => undefined),

    async run(project: ProjectRecord, request: PluginRunRequest, signal: AbortSignal) {
      const { node } = request
      await using folder = await mkdtempDisposable(join(tmpdir(), 'brivalto-canvas-node-'))
      return await native.runCanvasNode<{ text: string } | { path: string }>(node, {
        workspace: project.workspacePath,
        signal,
        prepare: (definition, english) => ({
          ...checkedInput(request, definition, english),
          output: folder.path,
        }),
        async result(answer, { output }) {
          if (output === 'text') return { text: checkedText(node, asRecord(answer).text) }
          const file = await checkedFile(node, asRecord(answer).file, { folder: folder.path, output })
          signal.throwIfAborted()
          return {
            path: await projects.addMedia(project.id, basename(file), { file }, { origin: 'generated' }),
          }
        },
      })
    },
  }
}

function checkedInput(
  request: PluginRunRequest,
  definition: CanvasNodeDefinition,
  english: (title: string) => string,
) {
  try {
    return {
      params: pluginParams(definition.params, request.params, english),
      inputs: canvasNodeInputs(definition, request.inputs, english),
    }
  } catch (cause) {
    throw new CanvasError(errorMessage(cause), 400, { cause })
  }
}

function checkedText(node: string, text: unknown) {
  if (typeof text !== 'string') throw badAnswer(`${node} returned no text`)
  if (text.length > CANVAS_NODE_TEXT_MAX_LENGTH)
    throw badAnswer(`${node} returned more than ${CANVAS_NODE_TEXT_MAX_LENGTH} characters`)
  return text
}

/** Real paths are compared, so a link can't bring in another file of this computer. */
async function checkedFile(
  node: string,
  file: unknown,
  { folder, output }: { folder: string; output: MediaKind },
) {
  if (typeof file !== 'string' || !file) throw badAnswer(`${node} returned no file`)
  const root = await realpath(folder)
  const path = await realpath(resolve(root, file)).catch(() => undefined)
  if (!path || path === root || !isInside(path, root))
    throw badAnswer(`${node} returned ${file}, which isn't a file it wrote in its output folder`)
  const status = await stat(path)
  if (!status.isFile()) throw badAnswer(`${node} returned ${file}, which isn't a file it wrote`)
  if (status.size > CANVAS_NODE_OUTPUT_MAX_BYTES)
    throw badAnswer(`${node} made a file larger than ${sizeText(CANVAS_NODE_OUTPUT_MAX_BYTES)}`)
  if (mediaFileInfo(path)?.mediaType !== output)
    throw badAnswer(`${node} should make ${OUTPUT_NAMES[output]}, not ${basename(path)}`)
  return path
}

function badAnswer(message: string) {
  return new CanvasError(message, 502)
}
