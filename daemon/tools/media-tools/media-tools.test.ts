/*
 * Runs the media tools by name, as the agent would, against the fixture that startGeneration
 * builds. Each test makes its own fixture through startTools, then checks the answer's text, the
 * node data that dataOf reads back, or the calls that the fixture's mocks received. A result
 * queued with a "Once" mock is used up by the next generation of that kind, so the order of calls
 * within a test matters.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import { node, nodeRef } from '../../../tests/support/canvas/canvas-boards.ts'
import { startGeneration } from '../../../tests/support/canvas/generation-fixture.ts'
import { makeGlb } from '../../../tests/support/media/glb.ts'
import { createMediaTools } from '../../media/local/media-tools.ts'
import { createAgentTools } from '../agent-tools/index.ts'
import { CANCEL_GENERATION } from './canvas-run.ts'

/**
 * Relative to the workspace, as the answers print it. Tests that read a file join it to the
 * workspace first.
 */
const GENERATED = '.brivalto/media/generated'
const TRIPO = { provider: 'tripo', id: 'connection' }

interface Details {
  artifact: { path: string }
  canvas: { boardId: string; nodeId: string; assetId: string }
}

/**
 * Builds the tools on the fixture's own services, so what a test changes on the fixture, such as a
 * mock or a kind that is off, reaches the tools. The options go to the fixture unchanged; a plugin
 * project is asked for that way.
 */
async function startTools(options?: Parameters<typeof startGeneration>[0]) {
  const fixture = await startGeneration(options)
  const { project, projects, runner, models, generation: canvas, workspace } = fixture
  const local = createMediaTools({ root: workspace, environment: {} })
  const tools = createAgentTools(project, { media: { runner, projects, models, canvas, local } })
  const call = async (name: string, input: object, signal?: AbortSignal) => {
    const tool = tools.find((each) => each.name === name)!
    // The casts only satisfy the types: an unknown tool name fails here as a call on undefined.
    const { content, details } = await tool.execute('call', input, signal, undefined, undefined as never)
    // The details are spread beside the text without a check. A plugin project's answer has no
    // canvas, whatever the type says.
    return { text: (content[0] as { text: string }).text, ...(details as Details) }
  }
  // Reads the node as it is now, not as it was when the call answered, so an earlier answer can be
  // used to look at a later state.
  const dataOf = async ({ canvas: place }: Awaited<ReturnType<typeof call>>) =>
    (await canvas.node(project.id, place.boardId, place.nodeId))?.data
  return { ...fixture, call, dataOf }
}

test('a picture becomes a node, which a later call links to or redoes with the settings that it leaves out', async () => {
  const { call, dataOf, storedRuns, generation, id } = await startTools()
  // 1536 by 1024 is 3:2, and the redone node below shows the size stored as resolution 1K with
  // that ratio.
  const first = await call('generate_image', { prompt: 'A fox', size: '1536x1024', params: { view: 'side' } })
  const { boardId, nodeId, assetId } = first.canvas
  expect(first.text).toBe(
    `Generated image saved to ${GENERATED}/A-fox.png\nOn the canvas: board ${boardId}, node ${nodeId}, asset ${assetId}.`,
  )
  expect(first.artifact).toEqual({ type: 'image', path: `${GENERATED}/A-fox.png`, mediaType: 'image/png' })

  // The path belongs to a file that the first node made, so the video stores a link to that node
  // instead of a library asset.
  const video = await call('generate_video', { prompt: 'It runs', imagePath: first.artifact.path })
  expect(await dataOf(video)).toMatchObject({
    references: [nodeRef(nodeId)],
    params: { duration: 4, aspectRatio: '16:9' },
  })

  // Here the same path is the output of the node being redone, so it is stored as a library asset
  // and not as a link from the node to itself.
  const again = await call('generate_image', {
    prompt: 'A red fox',
    nodeId,
    imagePaths: [first.artifact.path],
  })
  // Compared as a whole, so a setting that crept in would fail. The prompt and images come from
  // the second call; the model, resolution, ratio and view are the first call's.
  expect(await dataOf(again)).toEqual({
    prompt: 'A red fox',
    model: { provider: 'studio', id: 'gpt-image-20' },
    params: { resolution: '1K', aspectRatio: '3:2', view: 'side' },
    images: [{ type: 'library', assetId }],
    assetId: again.canvas.assetId,
  })
  // Redoing a node adds a version and keeps the earlier one with its asset.
  expect((await generation.versions(id, boardId))[nodeId]).toMatchObject([
    { assetId, by: 'agent' },
    { by: 'agent' },
  ])
  // Once a result is saved in the project, its run is gone.
  expect(await storedRuns()).toEqual([])
})

test('what the model of a redone node leaves out is named', async () => {
  const { call } = await startTools()
  const imageModel = { provider: 'studio', id: 'gpt-image-49' }
  const { canvas } = await call('generate_image', { prompt: 'A fox', imageModel })
  // No model is passed, so the node's own is used, and that one takes no aspect ratio.
  const again = await call('generate_image', { prompt: 'A fox', nodeId: canvas.nodeId, aspectRatio: '9:16' })
  // The closing line break shows that another note, the place on the canvas, follows this one.
  expect(again.text).toContain('\nNot applied by the selected model: aspectRatio.\n')
})

test('a redone video keeps how its images are used only where the model takes that', async () => {
  const { call, dataOf, writeBoard } = await startTools()
  // Each mode also serves as the id of the node that has it, so a result can be traced to its
  // node.
  const modes = ['reference', 'frame']
  await writeBoard(modes.map((referenceMode) => node(referenceMode, 'video', { referenceMode })))
  // Both calls start at once. Promise.all keeps their order, so the results line up with the
  // modes.
  const kept = modes.map(async (nodeId) => {
    const redone = await dataOf(await call('generate_video', { prompt: 'It runs', nodeId }))
    return (redone as { referenceMode?: string }).referenceMode
  })
  expect(await Promise.all(kept)).toEqual(['reference', undefined])
})

test('a redone sound of another kind gets a model that makes it, without the voice', async () => {
  const { call, dataOf, writeBoard, singer } = await startTools()
  const [singing] = singer.models()
  // A copy of the singer's model with its capabilities replaced, so it makes speech and nothing
  // else.
  const speaker: AudioCatalogModel = {
    ...singing!,
    id: 'speaker',
    capabilities: { produces: ['speech'], formats: ['wav'] },
  }
  singer.models = () => [speaker, singing!]
  const model = { provider: 'studio', id: 'speaker' }
  await writeBoard([node('line', 'audio', { model, params: { voiceId: 'ada', pitch: 2 } })])

  const redo = async (kind: string) =>
    dataOf(await call('generate_audio', { prompt: 'A theme', kind, nodeId: 'line' }))
  // Speech comes first, while the stored model still fits: nothing changes. The music call then
  // works on that same node and has to drop both the model and its voice, but keeps the pitch.
  expect(await redo('speech')).toMatchObject({ model, params: { voiceId: 'ada', pitch: 2 } })
  const music = await redo('music')
  expect(music).toMatchObject({ kind: 'music', params: { pitch: 2 } })
  // The node stores no model at all; which one really ran is seen in the mock's last call.
  expect(music).not.toHaveProperty('model')
  expect(music).not.toHaveProperty('params.voiceId')
  expect(singer.generate.mock.lastCall?.[0].model.id).toBe('singer')
})

test('sound, 3D, animation and background removal answer with what they made', async () => {
  const { call, dataOf, workspace, models3D } = await startTools()
  const sound = await call('generate_audio', { prompt: 'A theme', kind: 'music', loop: true })
  expect(sound.text).toContain(
    `saved to ${GENERATED}/A-theme.wav\nCompanion files: ${GENERATED}/A-theme.wav.audio.json\nNot applied by the selected model: loop.`,
  )
  expect(await readFile(join(workspace, GENERATED, 'A-theme.wav.audio.json'), 'utf8')).toContain('A theme')

  const model = await call('generate_3d_asset', {
    operation: 'text',
    prompt: 'A chair',
    targetPolycount: 5000,
  })
  const { nodeId } = model.canvas
  // Goes from text to remesh on the same node. The polycount survives the change of operation, but
  // the prompt belonged to the text operation and must not reach the generator.
  const remeshed = await call('generate_3d_asset', { nodeId, operation: 'remesh', sourcePath: 'hero.glb' })
  expect(await dataOf(remeshed)).toMatchObject({ params: { targetPolycount: 5000 } })
  expect(models3D.generate.mock.lastCall?.[0]).not.toHaveProperty('prompt')

  // Returns the answer and the action ids that reached the generator, joined into one text with
  // their common prefix cut off to keep the expectations short.
  const animate = async (input: object) => {
    const { text } = await call('animate_3d_asset', { modelPath: 'hero.glb', model: TRIPO, ...input })
    return [text, models3D.animate.mock.lastCall![0].actionIds.join(' ').replaceAll('preset:biped:', '')]
  }
  const bytes = await makeGlb(['NlaTrack', 'NlaTrack_2'])
  models3D.animate.mockResolvedValueOnce({ bytes, mediaType: 'model/gltf-binary' })
  // Without actions the starter set is used. It follows the library's order, and a starter name
  // that the library lacks, here March, is left out.
  expect(await animate({})).toEqual([
    expect.stringContaining('with clips: NlaTrack, NlaTrack_2\n'), // as the file names them
    'fall hurt idle jump run slash walk',
  ])
  // Clips that come back as separate models are each saved as a file of their own, which the
  // answer names.
  const apart = [await makeGlb(['Run'])]
  models3D.animate.mockResolvedValueOnce({ bytes, mediaType: 'model/gltf-binary', apart })
  // Names are trimmed and compared without case, so both spellings find the same action and it is
  // sent once.
  const [text, actions] = await animate({ actions: ['walk', ' WALK '] })
  expect([text, actions]).toEqual([expect.stringContaining('a model of its own: Run-2.glb\n'), 'walk'])
  expect(await readFile(join(workspace, GENERATED, 'Run-2.glb'))).toEqual(apart[0])

  const cut = await call('remove_image_background', { sourcePath: 'hero.png', model: TRIPO })
  expect(cut.text).toContain(`Background removed: ${GENERATED}/Remove-background.png`)
})

test('a 3D node redone by another provider leaves the options of the earlier one', async () => {
  const { call, dataOf } = await startTools()
  const chair = { operation: 'text', prompt: 'A chair' }
  const posed = await call('generate_3d_asset', { ...chair, options: { pose: 't-pose' } })
  // Only the node and a model are given: operation and prompt are taken from the node, while the
  // pose is dropped with the provider it was set for.
  const redone = await call('generate_3d_asset', { nodeId: posed.canvas.nodeId, model: TRIPO })
  expect(await dataOf(redone)).not.toHaveProperty('params.pose')

  const walk = { modelPath: 'hero.glb', actions: ['Walk'] }
  // The action is named in both calls, because the ids that a node holds aren't kept when a model
  // is passed.
  const rigged = await call('animate_3d_asset', { ...walk, model: TRIPO, rigType: 'biped' })
  const model = { provider: 'meshy', id: 'connection' }
  await expect(call('animate_3d_asset', { ...walk, nodeId: rigged.canvas.nodeId, model })).rejects.toThrow(
    'Meshy rigging requires a textured model',
  )
  // The call above failed, yet the node had already taken the new settings, so the earlier call's
  // place now shows no rig type.
  expect(await dataOf(rigged)).not.toHaveProperty('params.rigType')
})

test('a call that can be refused places nothing and pays nothing', async () => {
  const { call, off, writeBoard, read, log } = await startTools()
  await writeBoard([node('cut', 'image', { backgroundRemoval: true }), node('clip', 'video')])
  // Kept as raw text, so any change to the board file shows at the end, even one that means the
  // same.
  const board = await read('boards/main.json')
  // Speech and video go off after the board is written. The refusals that name them depend on it;
  // the other cases fail for reasons of their own.
  off.add('speech').add('video')
  // Tool name, input and a part of the expected error. The cases range from clashing arguments and
  // missing files to the wrong kind of node and a kind that is off.
  const refusals: [string, object, string][] = [
    ['generate_image', { prompt: 'A', size: '1024x1024', resolution: '2K' }, 'Image size cannot be combined'],
    ['generate_image', { prompt: 'A', params: { resolution: '2K' } }, 'resolution is its own argument'],
    ['generate_image', { prompt: 'A', nodeId: 'cut' }, 'Node cut removes backgrounds'],
    [
      'generate_image',
      { prompt: 'A', nodeId: 'clip' },
      'Node clip is a video node; this tool makes image nodes',
    ],
    ['generate_image', { prompt: 'A', imagePaths: ['gone.png'] }, 'gone.png: File not found'],
    ['generate_video', { prompt: 'A' }, 'Generating videos is turned off'],
    [
      'generate_audio',
      { prompt: 'A' },
      'tell the user it is off. To make another kind this model makes, set kind.',
    ],
    ['generate_3d_asset', { imagePath: 'hero.png', targetPolycount: 48 }, 'targetPolycount 48 is outside'],
    ['generate_audio', { prompt: 'A', kind: 'music', dialect: 'elvish' }, '/data/params/dialect must be'],
    ['animate_3d_asset', { modelPath: 'hero.png' }, 'Only GLB models can be animated'],
    [
      'animate_3d_asset',
      { modelPath: 'hero.glb', actions: ['slow walk'] },
      'Unknown animation "slow walk". Similar names: Walk.',
    ],
    ['inspect_media_models', { media: 'image', kind: 'music' }, 'kind only applies to audio models'],
    ['crop_image', { sourcePath: 'hero.glb' }, 'This tool requires an image file'],
    ['video_compose_frames', { framePaths: ['hero.png', 'hero.glb'] }, 'Frame is not an image: hero.glb'],
  ]
  // One after the other, with the message passed to expect as well, so a failure says which case
  // it was.
  for (const [name, input, message] of refusals)
    await expect(call(name, input), message).rejects.toThrow(message)
  expect(await read('boards/main.json')).toBe(board)
  // Stands in for "nothing was paid": none of the refused calls got as far as an info entry in the
  // log.
  expect(log.info).not.toHaveBeenCalled()
})

test('a failure names the node that stays; stopping leaves a job running, and only a cancel ends it', async () => {
  const { call, images, holdPicture, generation, id } = await startTools()
  // Applies to the next picture only; the calls in the loop below get the held ones.
  images.generate.mockRejectedValueOnce(new Error('No credit'))
  await expect(call('generate_image', { prompt: 'A fox' })).rejects.toThrow(
    /^No credit\nThe node stays on the canvas: board/,
  )

  // Aborting without a reason means that the agent stopped waiting, and the job goes on. Only the
  // cancel symbol as the reason ends the job itself.
  for (const [reason, status, answer] of [
    [undefined, 'running', 'this generation goes on and is paid for'],
    [CANCEL_GENERATION, 'cancelled', 'Symbol(cancel generation)'],
  ] as const) {
    const stop = new AbortController()
    const { asked } = holdPicture()
    // Both outcomes become text, so one expectation covers them. String also takes a symbol, which
    // joining with a text would refuse with a TypeError; hence the expected "Symbol(cancel
    // generation)".
    const ended = call('generate_image', { prompt: status }, stop.signal).then(({ text }) => text, String)
    // Waits until the picture has been asked for. An abort before that would stop the call before
    // there was a job to look at.
    await asked
    stop.abort(reason)
    expect(await ended).toContain(answer)
    // The prompt doubles as the job's title, which tells the two rounds apart.
    expect(await generation.jobs(id)).toContainEqual(expect.objectContaining({ title: status, status }))
  }
})

test("without a canvas the file is saved directly, and kept where it is when the project can't take it", async () => {
  const { call, workspace, storedRuns, picture } = await startTools({ type: 'plugin' })
  await expect(call('generate_image', { prompt: 'A fox', boardId: 'main' })).rejects.toThrow(
    'This project has no canvas',
  )

  await mkdir(join(workspace, '.brivalto'), { recursive: true })
  // A plain file where a folder is needed makes saving fail, but only after the picture has been
  // made.
  await writeFile(join(workspace, '.brivalto/media'), 'in the way')
  const failure = await call('generate_image', { prompt: 'A fox' }).catch((error) => error)
  // The error ends with the place where the picture is kept, and the bytes there must be the
  // generated ones.
  expect(await readFile(failure.message.split(' is kept at ')[1])).toEqual(picture)

  // A second fixture, since the first workspace is blocked by now. Its answer is compared whole,
  // which proves that no canvas note is added.
  const other = await startTools({ type: 'plugin' })
  const { text } = await other.call('generate_image', { prompt: 'A fox', imagePaths: ['hero.png'] })
  expect([text, await other.storedRuns()]).toEqual([`Generated image saved to ${GENERATED}/A-fox.png`, []])
  // Back to the first project: its run is still stored, because the failed save never reached the
  // removal.
  expect(await storedRuns()).toHaveLength(1)
})

test('saved nodes generate after those that they read, and once', async () => {
  const { call, writeBoard, images } = await startTools()
  const image = (id: string, source?: string) =>
    node(id, 'image', { prompt: id, images: source ? [nodeRef(source)] : [] })
  // b reads a, while x and y read each other.
  await writeBoard([image('a'), image('b', 'a'), image('c'), image('x', 'y'), image('y', 'x')])
  const generate = async (...nodeIds: string[]) =>
    (await call('generate_canvas_media', { boardId: 'main', nodeIds })).text
  // Neither node of a cycle can go first, so the call is refused before any picture is asked for.
  await expect(generate('x', 'y')).rejects.toThrow("Nodes x → y → x use each other's output")

  // The error hits a, although b is named first, because a has to be generated before the node
  // that reads it.
  images.generate.mockRejectedValueOnce(new Error('No credit'))
  await expect(generate('b', 'a')).rejects.toThrow(
    'Node b: Not generated, because node a, whose output it uses, failed\nNode a: No credit',
  )
  // The answer keeps the order of the request, not the order in which the nodes were generated.
  expect(await generate('b', 'a')).toContain(
    `Generated media for node b. Saved: ${GENERATED}/b.png.\nGenerated media for node a.`,
  )
  // One node that can't be generated doesn't reject the call when another is fine; it gets a line
  // of its own.
  expect((await generate('a', 'gone')).split('\n')).toEqual([
    `Node a already has output from these settings, so nothing new was generated. Existing: ${GENERATED}/a.png. Pass regenerate: true only when another variation is wanted.`,
    'Node gone failed: Choose a media generation node',
    'Inspect or play the relevant output to evaluate the actual result.',
  ])
  // The failed a, then a and b. The last call adds none, as a's output still matches its settings.
  expect(images.generate).toHaveBeenCalledTimes(3)
})

test('the agent reads which model would be used, others in pages, and that a kind is off', async () => {
  const { call, off, models, singer } = await startTools()
  const inspect = async (input: object) => JSON.parse((await call('inspect_media_models', input)).text)
  // The 3D connection makes no pictures, so the model asked for is null while the effective one is
  // still the default.
  expect(await inspect({ media: 'image', model: TRIPO })).toMatchObject({
    effective: { id: 'gpt-image-20', aspectRatiosByResolution: { '4K': expect.arrayContaining(['21:9']) } },
    model: null,
  })
  // Pages hold 12 models: the one from 12 continues at 24.
  expect(await inspect({ media: 'image', offset: 12 })).toMatchObject({
    models: { length: 12 },
    nextOffset: 24,
  })
  // The last page holds the remaining 6 of 30. The whole answer is compared, so a leftover
  // nextOffset would fail.
  expect(await inspect({ media: 'image', offset: 24 })).toEqual({
    effective: expect.anything(),
    models: expect.objectContaining({ length: 6 }),
  })
  expect(await inspect({ media: '3d', operation: 'remesh' })).toMatchObject({
    effective: { polycount: { min: 100, max: 300_000 } },
  })
  expect(await inspect({ media: 'animation', search: 'DANCE' })).toMatchObject({
    actionCount: 6,
    actions: { 0: { name: 'Dance 01' } },
  })

  const voices = [
    { id: 'a', name: 'Ada', previewUrl: 'https://example.com/a.mp3' },
    { id: 'b', name: 'Bo', labels: { age: 'old' } },
  ]
  const searched = vi.fn(async () => ({ voices }))
  Object.assign(singer, { voices: searched })
  // The search text matches Bo's age label, so Bo comes before Ada although the service listed Ada
  // first.
  expect(await inspect({ media: 'audio', kind: 'music', voices: 'Old' })).toMatchObject({
    effective: { listsVoices: true },
    voices: [
      { id: 'b', name: 'Bo', labels: { age: 'old' } },
      { id: 'a', name: 'Ada' },
    ],
  })
  expect(searched).toHaveBeenCalledWith({ search: 'Old' }, undefined)

  off.add('music')
  // Turning a kind off takes the model away from the agent's answer only; the catalog read below
  // still has its default.
  expect(await inspect({ media: 'audio', kind: 'music' })).toMatchObject({
    effective: null,
    generationOff: true,
  })
  expect(await models.list('audio', 'music')).toMatchObject({
    default: { id: 'singer' },
    models: [{ supportsLoop: false }],
  })
})
