import { hash } from 'node:crypto'
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { PromptImage, PromptImageMediaType, ThreadItem } from '#shared/agent/turns.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'
import { pathBeside, replaceFile } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { IMAGE_EXTENSIONS } from '../messages/message-content.ts'

const IMAGE_ID = /^[0-9a-f]{64}\.(png|jpg|webp|gif)$/

/**
 * The images of conversations as files with links, so that events and views stay small.
 * A cache: every file can be made again from the session files.
 */
export class ConversationImageStore {
  #folder: string
  #references = new WeakMap<PromptImage, Map<string, PromptImage>>()
  /** By file path; each carries the project it belongs to. */
  #writes = new Map<string, { projectId: string; done: Promise<void> }>()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** The image with a link in place of its data. The file is written in the background. */
  project(projectId: string, image: PromptImage): PromptImage {
    if (!image.data) return image
    let references = this.#references.get(image)
    if (!references) this.#references.set(image, (references = new Map()))
    const known = references.get(projectId)
    if (known) return known

    const imageId = `${hash('sha256', image.data)}.${IMAGE_EXTENSIONS[image.mediaType]}`
    const reference: PromptImage = {
      mediaType: image.mediaType,
      data: '',
      ...(image.name !== undefined && { name: image.name }),
      url: `/projects/${encodeURIComponent(projectId)}/conversation-images/${imageId}`,
    }
    references.set(projectId, reference)
    this.#write(projectId, imageId, image.data).catch(() => references.delete(projectId))
    return reference
  }

  item(projectId: string, item: ThreadItem): ThreadItem {
    if (!('images' in item) || !item.images?.length) return item
    return { ...item, images: item.images.map((image) => this.project(projectId, image)) }
  }

  /** Replaces an event's inline images with links. Returns the same object when it has none. */
  event(event: RuntimeEvent): RuntimeEvent {
    switch (event.type) {
      case 'item.started':
      case 'item.updated':
      case 'item.completed': {
        const item = this.item(event.projectId, event.data.item)
        return item === event.data.item ? event : { ...event, data: { item } }
      }
      case 'agent.started':
      case 'prompt.queued':
      case 'prompt.steered': {
        const images = event.data.images?.map((image) => this.project(event.projectId, image))
        return images?.length ? { ...event, data: { ...event.data, images } } : event
      }
      default:
        return event
    }
  }

  async read(
    projectId: string,
    imageId: string,
  ): Promise<{ data: Buffer; mediaType: PromptImageMediaType } | undefined> {
    const extension = IMAGE_ID.exec(imageId)?.[1]
    if (!extension) return undefined
    const path = this.#path(projectId, imageId)
    await this.#writes.get(path)?.done.catch(() => {})
    const data = await readFile(path).catch(ifMissing(undefined))
    return (
      data && {
        data,
        mediaType: extension === 'jpg' ? 'image/jpeg' : (`image/${extension}` as PromptImageMediaType),
      }
    )
  }

  /** Waits for the files being written now, of one project or of all. */
  async flush(projectId?: string): Promise<void> {
    if (this.#writes.size === 0) return
    const writes = [...this.#writes.values()].filter(
      (write) => projectId === undefined || write.projectId === projectId,
    )
    await Promise.allSettled(writes.map(({ done }) => done))
  }

  async removeProject(projectId: string): Promise<void> {
    await this.flush(projectId)
    await rm(join(this.#folder, hash('sha256', projectId)), { recursive: true, force: true })
  }

  #write(projectId: string, imageId: string, data: string): Promise<void> {
    const path = this.#path(projectId, imageId)
    const pending = this.#writes.get(path)
    if (pending) return pending.done
    const done = writeImage(path, data).finally(() => this.#writes.delete(path))
    this.#writes.set(path, { projectId, done })
    return done
  }

  #path(projectId: string, imageId: string) {
    return join(this.#folder, hash('sha256', projectId), imageId)
  }
}

async function writeImage(path: string, data: string) {
  const size = await stat(path).then((status) => status.size, ifMissing(undefined))
  if (size === Buffer.byteLength(data, 'base64')) return // named by its content, so it is the same image

  const temporary = pathBeside(path, 'tmp')
  await mkdir(dirname(path), { recursive: true })
  try {
    await writeFile(temporary, Buffer.from(data, 'base64'), { flag: 'wx' })
    await replaceFile(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
}
