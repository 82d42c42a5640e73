/*
 * Runs the video operations of `createMediaTools` against real FFmpeg builds, and then against
 * shell scripts that stand in for FFmpeg and misbehave on purpose. `setUp` gives each test its own
 * input folder and a separate scratch folder for temporary files, so that `leftovers` can show
 * whether an operation cleaned up after itself. Results are checked by decoding them again with
 * sharp or probing them, since lossy encoding rules out comparing bytes.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import {
  ffmpeg,
  probeVideo,
  solidImage,
  writeSampleVideo,
} from '../../../tests/support/media/sample-media.ts'
import { isProcessRunning } from '../../../tests/support/processes.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { Ffmpeg } from './ffmpeg.ts'
import { createMediaTools } from './media-tools.ts'
import type { StripRequest } from './video-strip.ts'

/**
 * Never aborted, for the posters that should run to their end.
 */
const { signal } = new AbortController()

/** The tools, with a temporary folder of their own to look into. */
async function setUp(environment: Record<string, string | undefined> = { PATH: process.env.PATH }) {
  const [folder, scratch] = [await temporaryFolder(), await temporaryFolder()]
  // Set only after both folders exist, and undone when the test finishes, so that other tests keep
  // the real temporary folder.
  vi.stubEnv('TMPDIR', scratch)
  onTestFinished(() => void vi.unstubAllEnvs())
  const save = async (name: string, bytes: Uint8Array | string) => {
    // The executable bit matters for the files that are to be found or run as FFmpeg.
    await writeFile(join(folder, name), bytes, { mode: 0o755 })
    return join(folder, name)
  }
  const frame = async (width: number, height: number, colour = 'red') =>
    save(`${width}-${height}-${colour}.png`, await solidImage(width, height, colour).png().toBuffer())
  /** Puts a shell script in FFmpeg's place. */
  const replaceFfmpeg = async (script: string) => {
    // Changes the object that the tools already hold, so it takes effect only because the path is
    // looked up after this call.
    environment.BRIVALTO_FFMPEG_PATH = await save('fake-ffmpeg', `#!/bin/sh\n${script}`)
  }
  const tools = createMediaTools({ root: folder, environment })
  return { tools, folder, save, frame, replaceFfmpeg, leftovers: () => readdir(scratch) }
}

// With an empty `PATH` no installed FFmpeg can be found, and the lookup falls through to the
// package.
describe.each([
  { build: "the computer's FFmpeg", PATH: process.env.PATH },
  { build: 'the packaged FFmpeg', PATH: '' },
])('with $build', ({ PATH }) => {
  test('frames become an MP4 that a strip takes apart again', async () => {
    const { tools, save, frame, leftovers } = await setUp({ PATH })
    // Odd sides on purpose: an MP4 needs even ones, so 33x17 must come out as 34x18.
    const framePaths = await Promise.all(['red', 'lime', 'blue'].map((colour) => frame(33, 17, colour)))
    const video = await tools.composeVideo({ framePaths, fps: 3 })
    const inputPath = await save(video.name, video.bytes)
    // A height of 18 is below 720, hence `smpte170m`.
    expect(await probeVideo(inputPath)).toEqual({
      codec: 'h264',
      width: 34,
      height: 18,
      colours: 'smpte170m', // trimming changes those of a film that doesn't name them
      frames: 3,
    })

    // The film has three frames, so index 9 matches nothing and is left out without an error.
    const [green, blue, manifest] = await tools.extractVideoStrip({
      inputPath,
      fps: 3,
      selectedFrames: [1, 2, 9],
    })
    // Gives the strongest channel, 0 for red, 1 for green and 2 for blue, which survives the small
    // colour shifts of H.264.
    const strongest = async (bytes: Buffer) => {
      const pixel = [...(await sharp(bytes).raw().toBuffer()).subarray(0, 3)]
      return pixel.indexOf(Math.max(...pixel))
    }
    expect([await strongest(green!.bytes), await strongest(blue!.bytes)]).toEqual([1, 2])
    // No `duration` here: it was not requested, and JSON drops the undefined property.
    expect(JSON.parse(String(manifest!.bytes))).toEqual({
      version: 1,
      fps: 3,
      startTime: 0,
      frames: [
        { i: 1, name: 'frame-0001.png', t: 0.333333 },
        { i: 2, name: 'frame-0002.png', t: 0.666667 },
      ],
    })
    expect(await leftovers()).toEqual([])
  })

  test('a strip has the frames on screen at its times, and HD keeps its colours', async () => {
    const { tools, save, frame } = await setUp({ PATH })
    // The greys lie 0x33 apart, so dividing a mean by 0x33 and rounding gives back the frame's
    // index.
    const greys = ['#000', '#333', '#666', '#999', '#ccc', '#fff']
    const framePaths = await Promise.all(greys.map((grey) => frame(64, 64, grey)))
    const video = await tools.composeVideo({ framePaths, fps: 6 })
    const inputPath = await save(video.name, video.bytes)
    const red = async ({ bytes }: { bytes: Buffer }) => (await sharp(bytes).stats()).channels[0]!.mean
    const shown = async (range: object) => {
      const strip = await tools.extractVideoStrip({ inputPath, fps: 3, includeManifest: false, ...range })
      return (await Promise.all(strip.map(red))).map((mean) => Math.round(mean / 0x33))
    }
    // Frames last 1/6 second and samples lie 1/3 apart, so every second frame is on screen: 0, 2
    // and 4. A start at 1/3 begins with frame 2.
    expect([await shown({}), await shown({ startTime: 1 / 3 })]).toEqual([
      [0, 2, 4],
      [2, 4],
    ])

    // A height of 720 selects `bt709`. Red that comes back above 250 shows that writing and
    // reading agree on the matrix.
    const film = await tools.composeVideo({ framePaths: [await frame(1280, 720, '#f00')] })
    const [still] = await tools.extractVideoStrip({ inputPath: await save('hd.mp4', film.bytes) })
    expect(await red(still!)).toBeGreaterThan(250)

    // Red with zero alpha must turn black when flattened; dropping the alpha alone would bring the
    // red back.
    const removed = await tools.composeVideo({ framePaths: [await frame(64, 64, '#f000')] })
    const [black] = await tools.extractVideoStrip({ inputPath: await save('removed.mp4', removed.bytes) })
    expect(await red(black!)).toBeLessThan(5)
  })

  test('a GIF pads frames that differ by a pixel, and fits others to the first', async () => {
    const { tools, frame } = await setUp({ PATH })
    const sizeOf = async (...frames: string[]) => sharp((await tools.composeGif(frames)).bytes).metadata()
    // One pixel of difference pads to the largest size. A width of 65 stays odd, since only MP4
    // rounds up.
    expect(await sizeOf(await frame(64, 64), await frame(65, 64, 'blue'))).toMatchObject({
      width: 65,
      height: 64,
      pages: 2,
      loop: 0,
    })
    // A difference of 64 is too much for padding, so the first frame sets the canvas.
    expect(await sizeOf(await frame(64, 64), await frame(128, 100, 'blue'))).toMatchObject({
      width: 64,
      height: 64,
    })
  })

  test.each([
    ['clip.mp4', 'video/mp4'],
    ['clip.webm', 'video/webm'],
  ])('%s gives a poster and a strip of a range', async (name, contentType) => {
    const { tools, folder } = await setUp({ PATH })
    const inputPath = await writeSampleVideo(join(folder, name), { size: '640x360' })
    // FFmpeg has four seconds, which a busy machine may exceed.
    const poster = await vi.waitUntil(
      () => tools.workspaceVideoPoster(inputPath, contentType, signal),
      30_000,
    )
    // 640x360 has a ratio of 16:9, so a width limited to 320 gives a height of 180.
    expect(await sharp(poster).metadata()).toMatchObject({ format: 'jpeg', width: 320, height: 180 })

    // Ten samples a second over 0.2 seconds make two frames, and their names count from 0 although
    // the range starts at 0.5.
    const range = { fps: 10, startTime: 0.5, duration: 0.2 }
    expect(
      await tools.extractVideoStrip({ inputPath, ...range, format: 'jpg', includeManifest: false }),
    ).toMatchObject([{ name: 'frame-0000.jpg', mediaType: 'image/jpeg' }, { name: 'frame-0001.jpg' }])
  })

  test.each(['libvpx', 'libvpx-vp9'])(
    'the frames of a transparent %s video are transparent',
    async (codec) => {
      const { tools, folder } = await setUp({ PATH })
      const inputPath = join(folder, 'clip.webm')
      const glass = 'color=red@0.5:size=64x48:rate=10:duration=0.2,format=yuva420p'
      // The libvpx encoders refuse transparency while alternate reference frames are on.
      await ffmpeg('-f', 'lavfi', '-i', glass, '-c:v', codec, '-auto-alt-ref', '0', inputPath)
      // The default format is PNG, which can carry the alpha; JPEG could not.
      const [frame] = await tools.extractVideoStrip({ inputPath })
      expect((await sharp(frame!.bytes).stats()).isOpaque).toBe(false)
    },
  )

  test('a playlist named like a video reads no other file', async () => {
    const { tools, folder, save } = await setUp({ PATH })
    await writeSampleVideo(join(folder, 'private.mp4'))
    // This is a script for FFmpeg's concat demuxer, which would open the other video. Here the
    // container is named as `mov`, so the text is invalid data.
    const inputPath = await save('clip.mp4', "ffconcat version 1.0\nfile 'private.mp4'\n")
    await expect(tools.extractVideoStrip({ inputPath })).rejects.toThrow('Invalid data')
    expect(await tools.workspaceVideoPoster(inputPath, 'video/mp4', signal)).toBeUndefined()
  })
})

// The first two are refused before FFmpeg starts. The last two fail after it has run inside a work
// folder, so there the check for leftovers covers the cleanup.
test.each<[Partial<StripRequest>, string]>([
  [{ fps: 0 }, 'fps must be from 0.1 to 120'],
  [{ selectedFrames: [5, 100] }, 'selectedFrames must contain unique frame indices in ascending order'],
  [{ selectedFrames: [50] }, 'No selected frames exist in this video range'],
  [{ startTime: 5 }, 'FFmpeg produced no frames'],
])('the strip %j is refused', async (request, message) => {
  const { tools, folder, leftovers } = await setUp()
  const inputPath = await writeSampleVideo(join(folder, 'clip.mp4'))
  await expect(tools.extractVideoStrip({ inputPath, ...request })).rejects.toThrow(message)
  expect(await leftovers()).toEqual([])
})

test('a film of one frame gives that frame', async () => {
  const { tools, folder } = await setUp()
  const inputPath = await writeSampleVideo(join(folder, 'clip.mp4'), { seconds: 0.1 })
  // At one sample a second this film is too short for the `fps` filter, so the frame comes from
  // the second run.
  expect(await tools.extractVideoStrip({ inputPath, fps: 1, includeManifest: false })).toHaveLength(1)
})

test('a strip takes dozens of frames in full HD', async () => {
  const { tools, folder } = await setUp()
  // Half a second at 70 samples a second gives 35 frames. Together they have 72,576,000 pixels,
  // more than the pixel budget, which therefore must apply to a single frame.
  const inputPath = await writeSampleVideo(join(folder, 'clip.mp4'), { size: '1920x1080', seconds: 0.5 })
  const strip = await tools.extractVideoStrip({ inputPath, fps: 70, format: 'jpg', includeManifest: false })
  expect(strip).toHaveLength(35)
})

test('without FFmpeg an operation says so, and a video has no poster', async () => {
  const { tools, frame } = await setUp({ BRIVALTO_FFMPEG_PATH: '/missing/ffmpeg' })
  const path = await frame(2, 2)
  // The same missing program is an error for a composition, while the poster turns it into
  // `undefined`.
  await expect(tools.composeGif([path])).rejects.toThrow(
    'FFmpeg is unavailable: spawn /missing/ffmpeg ENOENT',
  )
  expect(await tools.workspaceVideoPoster(path, 'video/mp4', signal)).toBeUndefined()
})

// The replacements start with `#!/bin/sh`, which Windows can't run.
describe.skipIf(process.platform === 'win32')('with a script in its place', () => {
  // Goes from the last resort to the first choice: each step adds a better candidate, which the
  // same `Ffmpeg` object must then prefer.
  test('FFmpeg is looked for in the variable, the installation, the PATH and the package', async () => {
    const { folder, save } = await setUp()
    const environment: Record<string, string> = { PATH: folder }
    const ffmpeg = new Ffmpeg({ root: folder, environment })
    expect(await ffmpeg.ffmpegExecutable()).toContain('@ffmpeg-installer')
    // `save` is evaluated first, so the file exists by the time of the lookup.
    expect(await save('ffmpeg', '')).toBe(await ffmpeg.ffmpegExecutable())
    const installed = `resources/bin/${process.platform}-${process.arch}`
    await mkdir(join(folder, installed), { recursive: true })
    expect(await save(`${installed}/ffmpeg`, '')).toBe(await ffmpeg.ffmpegExecutable())
    environment.BRIVALTO_FFMPEG_PATH = 'chosen'
    // The variable is taken as it stands, though no file called `chosen` was made.
    expect(await ffmpeg.ffmpegExecutable()).toBe('chosen')
  })

  test('one that ignores the termination signal is killed', async () => {
    const { tools, folder, frame, replaceFfmpeg, leftovers } = await setUp()
    // An ignored signal stays ignored across `exec`, and the process ID stays the same, so the
    // file names the `sleep` that has to be killed.
    await replaceFfmpeg(`trap '' TERM; echo $$ > "${folder}/pid"; exec sleep 600`)
    const cancel = new AbortController()
    const composing = tools.composeGif([await frame(2, 2)], 12, cancel.signal)
    const readPid = async () => Number(await readFile(join(folder, 'pid'), 'utf8'))
    // Waits until the script has set its trap and written its ID; aborting sooner could hit a
    // process that still obeys the signal.
    await expect.poll(readPid).toBeGreaterThan(0)
    cancel.abort()
    await expect(composing).rejects.toThrow('Operation cancelled')
    // Looks right after the rejection, so the process must be gone and the folder removed before
    // the promise settles.
    expect([isProcessRunning(await readPid()), await leftovers()]).toEqual([false, []])
  })

  // The loop leaves the last argument, the output path, in `$last`, and `dd` makes it a sparse
  // file of 129 MiB. As the script then sleeps, the size has to be noticed while it runs. A
  // process killed by a signal has no exit code, hence `unknown`.
  test.each([
    [
      'for last; do :; done; dd if=/dev/null of="$last" bs=1048576 seek=129; exec sleep 600',
      'Media temporary files exceed 128 MiB',
    ],
    ['exit 3', 'FFmpeg exited with code 3'],
    ['kill -9 $$', 'FFmpeg exited with code unknown'],
  ])('`%s` fails the operation', async (script, message) => {
    const { tools, frame, replaceFfmpeg, leftovers } = await setUp()
    await replaceFfmpeg(script)
    await expect(tools.composeGif([await frame(2, 2)])).rejects.toThrow(message)
    expect(await leftovers()).toEqual([])
  })

  test('a poster without end is none, and a cancelled one is a cancellation', async () => {
    const { tools, replaceFfmpeg } = await setUp()
    // `yes` prints without end, so the poster's limit of 256 KiB on output, or else its timeout,
    // stops it.
    await replaceFfmpeg('exec yes')
    expect(await tools.workspaceVideoPoster('clip.mp4', 'video/mp4', signal)).toBeUndefined()
    // The tools swallow the failure of the poster itself and then check the signal, which throws
    // its own reason.
    const cancelled = AbortSignal.abort(new Error('gone'))
    await expect(tools.workspaceVideoPoster('clip.mp4', 'video/mp4', cancelled)).rejects.toThrow('gone')
  })
})
