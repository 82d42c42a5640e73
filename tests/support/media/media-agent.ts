import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { RuntimeEvent } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { readProjectAssets } from '../../../daemon/projects/asset-registry/index.ts'
import { connectModel } from '../connected-model.ts'
import { follow } from '../follow-stream.ts'
import type { TestService } from '../test-service.ts'

/** A new project of the real service, whose scripted agent calls one tool a turn. */
export async function startMediaAgent(service: TestService) {
  const model = await connectModel(service, { aside: 'Fox' })
  const project = await service.ask<ProjectRecord>('/projects', { name: 'Fox' })
  const { id } = await service.ask<{ id: string }>(`/projects/${project.id}/conversations`, {})
  const events = await follow(service, `/projects/${project.id}/events`)
  let checkpoint = ''

  async function nextEvent() {
    const { data: event } = await events.next<RuntimeEvent | undefined>()
    if (event?.type === 'checkpoint.completed')
      checkpoint = `/projects/${project.id}/conversations/${id}/checkpoints/${event.data.checkpointId}`
    return event
  }

  return {
    project,
    write: (path: string, bytes: Uint8Array) => writeFile(join(project.workspacePath, path), bytes),

    /** Runs a turn with this call, and returns what the model was told of it. */
    call: async (name: string, args: object): Promise<string> => {
      checkpoint = ''
      model.reply({ calls: [{ name, args }] }, { text: 'Done.' })
      await service.ask(`/projects/${project.id}/conversations/${id}/turns`, { prompt: `Call ${name}` })
      while ((await nextEvent())?.type !== 'agent.completed');
      return model.requests.findLast(({ body }) => body.tools)!.body.messages.at(-1).content
    },

    /** The address of the last turn's checkpoint. */
    lastCheckpoint: async () => {
      while (!checkpoint) await nextEvent()
      return checkpoint
    },

    /** The record and the bytes of the file that a tool's answer names. */
    saved: async (answer: string) => {
      const path = /\.brivalto\/media\/\S+/.exec(answer)?.[0]
      const { assets } = await readProjectAssets(project.workspacePath)
      const asset = Object.values(assets).find((each) => each.path === path)
      if (!asset) throw new Error(`No recorded asset in: ${answer}`)
      return { ...asset, bytes: await readFile(join(project.workspacePath, asset.path)) }
    },
  }
}
