import {
  canEncodeAudio,
  canEncodeVideo,
  MediaStreamAudioTrackSource,
  MediaStreamVideoTrackSource,
  Mp4OutputFormat,
  Output,
  Quality,
  StreamTarget,
  WebMOutputFormat,
  type StreamTargetChunk,
} from 'mediabunny'
import { errorMessage } from '#shared/core/error-message.ts'

// The page of the shell's hidden recorder window. It records the game's stream and passes the file to the shell in
// chunks. A recording ends with exactly one call of `finished` or `failed`.

interface RecorderBridge {
  /** Resolves when the piece is written. */
  chunk(bytes: Uint8Array<ArrayBuffer>): Promise<void>
  finished(seconds: number): void
  failed(message: string): void
}

interface RecordingSettings {
  /** The picture's bits per second. */
  bitrate: number
  frameRate: number
  /** In pixels. */
  maxEdge: number
}

const AUDIO_BITRATE = 128_000
const KEY_FRAME_SECONDS = 2
const CHUNK_BYTES = 1_048_576
const CHECKED_EDGE = 320

/** Both formats are append-only, so the file is playable at every moment. */
const ENCODINGS = [
  {
    video: 'avc',
    audio: 'aac',
    format: () => new Mp4OutputFormat({ fastStart: 'fragmented' }),
    file: { mediaType: 'video/mp4', extension: 'mp4' },
  },
  {
    video: 'vp9',
    audio: 'opus',
    format: () => new WebMOutputFormat({ appendOnly: true }),
    file: { mediaType: 'video/webm', extension: 'webm' },
  },
] as const

declare global {
  var brivaltoRecorder: RecorderBridge
}

/** Ends the recording in progress. */
let finish: (() => Promise<void>) | undefined
/** Settles once the encoder runs. Until then, seconds on a busy machine, all but the first frames are dropped. */
const encoderReady = Promise.withResolvers<void>()

async function startRecording(settings: RecordingSettings) {
  const encoding = await chooseEncoding(settings)
  const { frameRate, maxEdge } = settings
  const capture = await navigator.mediaDevices.getDisplayMedia({
    video: { frameRate, width: { max: maxEdge }, height: { max: maxEdge } },
    audio: true,
    surfaceSwitching: 'exclude', // or a button of the browser's offers to film the editor instead
  } as DisplayMediaStreamOptions)
  try {
    await record(capture, encoding, settings)
    return encoding.file
  } catch (error) {
    finish = undefined
    stopCapture(capture)
    throw error
  }
}

/** Sound is asked about first, and a small picture: to answer for one, the browser sets up a whole encoder. */
async function chooseEncoding({ bitrate }: RecordingSettings) {
  const picture = { width: CHECKED_EDGE, height: CHECKED_EDGE, quality: new Quality({ bitrate }) }
  for (const encoding of ENCODINGS) {
    const isUsable =
      (await canEncodeAudio(encoding.audio, { quality: new Quality({ bitrate: AUDIO_BITRATE }) })) &&
      (await canEncodeVideo(encoding.video, picture))
    if (isUsable) return encoding
  }
  throw new Error("This computer can't encode video.")
}

async function record(
  capture: MediaStream,
  encoding: (typeof ENCODINGS)[number],
  { bitrate, frameRate }: RecordingSettings,
) {
  const [picture] = capture.getVideoTracks()
  const [sound] = capture.getAudioTracks()
  if (!picture) throw new Error('The game could not be captured.')

  const file = new WritableStream<StreamTargetChunk>({ write: ({ data }) => brivaltoRecorder.chunk(data) })
  const output = new Output({
    format: encoding.format(),
    target: new StreamTarget(file, { chunked: true, chunkSize: CHUNK_BYTES }),
  })
  const video = new MediaStreamVideoTrackSource(
    picture,
    {
      codec: encoding.video,
      quality: new Quality({ bitrate }),
      keyFrameInterval: KEY_FRAME_SECONDS,
      sizeChangeBehavior: 'contain',
      onEncodedPacket: () => encoderReady.resolve(),
    },
    { frameRate },
  )
  output.addVideoTrack(video, { frameRate })
  const sources: { errorPromise: Promise<void> }[] = [video]
  if (sound) {
    const audio = new MediaStreamAudioTrackSource(sound, {
      codec: encoding.audio,
      quality: new Quality({ bitrate: AUDIO_BITRATE }),
    })
    output.addAudioTrack(audio)
    sources.push(audio)
  }

  let startedAt = performance.now()
  const end = async () => {
    if (finish !== end) return
    finish = undefined
    encoderReady.resolve()
    const seconds = (performance.now() - startedAt) / 1000
    try {
      await output.finalize()
      brivaltoRecorder.finished(seconds)
    } catch (error) {
      brivaltoRecorder.failed(errorMessage(error))
    }
    stopCapture(capture)
  }
  const fail = (error: Error) => {
    if (finish !== end) return
    finish = undefined
    encoderReady.resolve()
    brivaltoRecorder.failed(error.message)
    void output.cancel().catch(() => {}) // the shell keeps what it has written
    stopCapture(capture)
  }
  finish = end
  for (const { errorPromise } of sources) errorPromise.catch(fail)
  picture.addEventListener('ended', () => void end())
  await output.start()
  startedAt = performance.now()
}

function stopCapture(capture: MediaStream) {
  for (const track of capture.getTracks()) track.stop()
}

Object.assign(window, {
  startRecording,
  awaitEncoder: () => encoderReady.promise,
  stopRecording: async () => finish?.(),
})
