/*
 * Takes the example Studio plugin through one long scenario: first without a key, then making a
 * picture, a cut-out, a GIF, a video, speech and a 3D animation through the agent's tools. The
 * fake vendor supplies the files and records what it was paid for, so the test can compare both
 * the saved results and the bill. The steps share one service and one vendor, and the bill is
 * checked as a single ordered list, so adding or moving a paid call changes that expectation. At
 * the end the service's data is searched for the key.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { glbJson, glbErrors } from '../support/media/glb.ts'
import { startMediaAgent } from '../support/media/media-agent.ts'
import { probeAudio, probeVideo, solidImage } from '../support/media/sample-media.ts'
import { startStudioService, startStudioVendor, STUDIO_KEY } from '../support/media/studio-vendor.ts'

const STUDIO = 'plugin.example.studio.main'

test(
  'the example plugin waits for its key, then makes every kind of media',
  { timeout: 120_000 },
  async () => {
    await using studio = await startStudioVendor()
    const service = await startStudioService(studio)
    const waiting = { provider: STUDIO, providerName: 'Studio', state: 'empty', setup: 'api-key' }
    // Before the key is set, the provider must already be listed with the way to set it up, or a
    // person couldn't find where to enter it.
    expect((await service.call('GET /image-models/catalog')).providers).toContainEqual(
      expect.objectContaining(waiting),
    )
    await service.ask('/plugin-store/example/studio/configuration', { apiKey: STUDIO_KEY }, 'PUT')

    const { call, saved, write, project } = await startMediaAgent(service)
    const model = (id: string) => ({ provider: STUDIO, id })
    const pathOf = ({ path }: { path: string }) => join(project.workspacePath, path)

    const picture = await saved(
      await call('generate_image', { prompt: 'A fox', imageModel: model('painter') }),
    )
    expect(picture.bytes).toEqual(studio.files.picture)
    // The call gave neither `grain` nor `style`, so both were filled in on the way. The 0 must be
    // sent too, not dropped as an empty value.
    expect(studio.paid()[0]!.body).toMatchObject({
      type: 'picture',
      prompt: 'A fox',
      grain: 0,
      style: 'storybook',
    })

    await write('fox.png', await solidImage(8, 4, 'orange').png().toBuffer())
    const cutOut = await saved(
      await call('remove_image_background', { sourcePath: 'fox.png', model: model('scissors') }),
    )
    // Raw pixels take four bytes each, so bytes 12 to 19 are the fourth and fifth pixels of the
    // first row. The picture is 8 wide, which puts them on either side of its middle: the left one
    // has alpha 0 and the right one 255, both still orange.
    expect([...(await sharp(cutOut.bytes).raw().toBuffer())].slice(12, 20)).toEqual([
      255, 165, 0, 0, 255, 165, 0, 255,
    ])

    const gif = await saved(
      await call('generate_image', { prompt: 'It blinks', imageModel: model('flipbook') }),
    )
    expect(await sharp(gif.bytes, { animated: true }).metadata()).toMatchObject({ format: 'gif', pages: 3 })

    const video = await saved(await call('generate_video', { prompt: 'It runs', model: model('director') }))
    expect(await probeVideo(pathOf(video))).toMatchObject({ codec: 'h264' })

    const speech = { prompt: 'Hello fox', kind: 'speech', voiceId: 'fox', model: model('narrator') }
    const sound = await saved(await call('generate_audio', speech))
    expect(await probeAudio(pathOf(sound))).toMatchObject({ codec: 'mp3' })

    await write('fox.glb', studio.files.model)
    const animate = { modelPath: 'fox.glb', actions: ['Walk'], model: model('puppeteer') }
    // The same height twice: the second animation can reuse the rig of the first. That is why the
    // bill below has one rig and two animations.
    for (const heightMeters of [1, 1]) {
      const animated = await saved(await call('animate_3d_asset', { ...animate, heightMeters }))
      expect([glbJson(animated.bytes).animations?.length, await glbErrors(animated.bytes)]).toEqual([1, []])
    }
    // Speech and rig requests have no `type` in their body, so their request line stands for them.
    const billed = studio.paid().map(({ line, body }) => body.type ?? line)
    expect(billed).toEqual([
      'picture',
      'cut-out',
      'picture',
      'video',
      'POST /v1/speech',
      'POST /v1/rigs',
      'animation',
      'animation',
    ])

    expect(await service.call('GET /model3d-balance', { query: model('connection') })).toEqual({
      balance: 42,
      frozen: 1,
    })
    expect(
      await service.call('GET /audio-providers/:provider/voices', {
        params: { provider: STUDIO },
        query: {},
      }),
    ).toEqual({ voices: [{ id: 'fox', name: 'Fox' }] })
    await service.stop()
    // Read after the stop, when the service no longer writes. `latin1` turns every byte into one
    // character, so binary files can be searched for the key without decoding errors.
    const entries = await readdir(service.dataDirectory, { recursive: true, withFileTypes: true })
    for (const entry of entries.filter((each) => each.isFile()))
      expect(await readFile(join(entry.parentPath, entry.name), 'latin1')).not.toContain(STUDIO_KEY)
  },
)
