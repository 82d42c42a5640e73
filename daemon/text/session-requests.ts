/*
 * Builds the request handling that a built-in agent session is set up with. The outer call creates
 * the stores for uploaded files once, and the function it returns runs for each session and
 * creates the image state for that session's file. Its result offers the tools and an `install`
 * step that connects the stores and the image state to the session.
 */
import { join } from 'node:path'
import type { ToolDefinition } from '@earendil-works/pi-coding-agent'
import type { BuiltInSessionSetup } from '../agent/built-in-session/index.ts'
import { DeepSeekImageFiles, installDeepSeekImageFiles } from './deepseek-image-files/index.ts'
import { OpenAISessionFiles } from './openai-session-files.ts'
import type { TransportMode } from './openai-session-transport/endpoints.ts'
import { OpenAISessionTransport } from './openai-session-transport/index.ts'
import { installSessionImageRequests } from './session-image-requests.ts'
import { SessionImages } from './session-images/index.ts'

interface Options {
  agentDirectory: string
  /** The person's setting for a provider's Responses requests. */
  transportMode: (provider: string) => TransportMode
}

/** Handles the model requests of every session of the built-in agent; uploaded images are shared between them. */
export function sessionRequests(options: Options): NonNullable<BuiltInSessionSetup['requestHandling']> {
  const { agentDirectory, transportMode } = options
  const openAIFiles = new OpenAISessionFiles(join(agentDirectory, 'openai-image-files'))
  const deepSeekFiles = new DeepSeekImageFiles(join(agentDirectory, 'deepseek-image-files'))
  return async ({ workspacePath, file, settings }) => {
    // Loaded when a session is set up, not when this module is.
    const { createProviderImageReadTool } = await import('./deepseek-image-files/provider-image-read-tool.ts')
    // Belongs to one conversation file, and the recall tool and the request handling share this
    // instance. The preview folder lies under the agent directory, so all sessions use the same
    // one.
    const images = new SessionImages(file, join(agentDirectory, 'request-image-previews'))
    return {
      tools: [images.recallTool, createProviderImageReadTool(workspacePath, settings)] as ToolDefinition[],
      install(session) {
        installDeepSeekImageFiles(session, deepSeekFiles)
        installSessionImageRequests(session, images, {
          transport: new OpenAISessionTransport(images, openAIFiles),
          transportMode,
        })
      },
    }
  }
}
