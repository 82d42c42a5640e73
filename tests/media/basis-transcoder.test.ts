import { readFile } from 'node:fs/promises'
import { createContext, runInContext } from 'node:vm'
import { expect, test } from 'vitest'
import { withoutCompiling } from '../../scripts/basis-transcoder.ts'

const FOLDER = new URL('../../node_modules/three/examples/jsm/libs/basis/', import.meta.url)
/** The number of the format with four bytes a pixel. */
const RGBA = 13
/** Four by four pixels in purple. */
const TEXTURE =
  'q0tUWCAyMLsNChoKAAAAAAEAAAAEAAAABAAAAAAAAAAAAAAAAQAAAAEAAAABAAAAaAAAACwAAACUAAAAJAAAALgAAAAAAAAAgQAAAAAAAAA5AQAAAAAAAAEAAAAAAAAAAAAAAAAAAAAsAAAAAAAAAAIAKACjAQIAAwMAAAgAAAAAAAAAAAA/AAAAAAAAAAAA/////x8AAABLVFh3cml0ZXIAQmFzaXMgVW5pdmVyc2FsIDIuNTAAAAEAAQApAAAABQAAACsAAAAAAAAAAAAAAAAAAAABAAAAAAAAAAAAAAABwAQAAAAAAAAiApgIAAAAAABAJAgAJgAAAAAAABACwASAAAAAAAAiAqyqqqoCAMFEAAAAAAAA8l8tAJgAAAAAAABACAATAAIAAAAAiAHABAAAAAAAAAIIAAA='

test('a KTX2 texture is read where no code may be compiled', async () => {
  const read = (name: string) => readFile(new URL(name, FOLDER))
  const page = { console, TextDecoder, setTimeout, self: { location: { href: 'https://a.example/' } } }
  const context = createContext(page, { codeGeneration: { strings: false, wasm: true } })
  runInContext(withoutCompiling(String(await read('basis_transcoder.js'))), context)
  const transcoder = await runInContext(
    'BASIS',
    context,
  )({
    wasmBinary: await read('basis_transcoder.wasm'),
  })
  transcoder.initializeBasis()
  const file = new transcoder.KTX2File(new Uint8Array(Buffer.from(TEXTURE, 'base64')))
  const pixels = new Uint8Array(file.getImageTranscodedSizeInBytes(0, 0, 0, RGBA))
  file.startTranscoding()
  file.transcodeImage(pixels, 0, 0, 0, RGBA, 0, -1, -1)
  expect(pixels.slice(0, 4)).toEqual(new Uint8Array([127, 0, 127, 255]))
})
