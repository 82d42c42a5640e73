import { expect, test, vi } from 'vitest'
import { startCanvasStore } from '../../../tests/support/canvas/canvas-store.ts'
import { ProjectWrites } from '../../history/project-writes.ts'
import { createMediaTools } from '../../media/local/media-tools.ts'
import { runCanvasMedia } from './media-operations.ts'

test('speech in an audio asset is answered as text', async () => {
  const { store, id, workspace } = await startCanvasStore()
  const bytes = Buffer.from('sound')
  const asset = await store.addAsset(id, 'line.wav', { bytes })
  const model = { provider: 'studio', id: 'ears' }
  const audio = { transcribe: vi.fn(async () => ({ text: 'Hello', model })) }
  const mediaTools = createMediaTools({ root: workspace, environment: {} })
  const services = { store, audio, mediaTools, writes: new ProjectWrites({ warn() {} }) }
  const transcribe = (language?: string) =>
    runCanvasMedia(services, id, {
      operation: 'transcribe-audio',
      assetIds: [asset.id],
      options: { language },
    })

  expect(await transcribe('pt_BR')).toEqual({ kind: 'text', text: 'Hello' })
  expect(audio.transcribe).toHaveBeenCalledWith({
    bytes,
    mediaType: 'audio/wav',
    name: 'line.wav',
    language: 'pt_BR',
  })
  await expect(transcribe('english')).rejects.toThrow('Invalid language code')
  audio.transcribe.mockResolvedValueOnce({ text: '', model })
  await expect(transcribe()).rejects.toMatchObject({
    statusCode: 422,
    message: 'No speech was found in this audio',
  })
})
