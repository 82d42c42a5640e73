/*
 * Checks `wireImages` on hand-written payloads: that each inline image gets the id named in the
 * text before it, and that `omit` leaves a text from which the remaining ids can still be worked
 * out. `omit` changes the payload itself, so the tests look at the same request object before and
 * after the call.
 */
import { expect, test } from 'vitest'
import { imageText, omittedText, wireImages } from './wire-images.ts'

/**
 * One label per line, in the order in which the images follow.
 */
const text = (...ids: string[]) => ids.map(imageText).join('\n')
const bytes = Buffer.from('image')
const data = bytes.toString('base64')
const url = `data:image/png;base64,${data}`
const google = { inlineData: { data, mimeType: 'image/png' } }

// Forms that no adapter of the other tests sends.
test.each([
  {
    form: 'bytes',
    // A function, so that each run changes an object of its own. The image holds raw bytes here,
    // and `wireImages` has to return them as base64.
    payload: () => ({
      messages: [
        {
          role: 'user',
          content: [{ text: text('a:0') }, { image: { format: 'png', source: { bytes } } }],
        },
      ],
    }),
    after: { messages: [{ role: 'user', content: [{ text: text('a:0') }, { text: omittedText('a:0') }] }] },
  },
  {
    form: 'images within a function response',
    // The placeholder goes into the response's own `output`, and `parts` disappears with its last
    // image.
    payload: () => ({
      contents: [
        {
          role: 'user',
          parts: [{ functionResponse: { response: { output: text('a:0') }, parts: [google] } }],
        },
      ],
    }),
    after: {
      contents: [
        {
          role: 'user',
          parts: [{ functionResponse: { response: { output: `${text('a:0')}\n${omittedText('a:0')}` } } }],
        },
      ],
    },
  },
  {
    form: 'an image behind one that is only named',
    // The image named by `file_id` isn't returned, but it uses up `b:0`. Without that, the inline
    // image after it would wrongly get `b:0` instead of `a:0`.
    payload: () => ({
      input: [
        {
          content: [
            { type: 'input_text', text: text('b:0', 'a:0') },
            { type: 'input_image', file_id: 'file-1' },
            { type: 'input_image', image_url: url },
          ],
        },
      ],
    }),
    after: {
      input: [
        {
          content: [
            { type: 'input_text', text: text('b:0', 'a:0') },
            { type: 'input_image', file_id: 'file-1' },
            { type: 'input_text', text: omittedText('a:0') },
          ],
        },
      ],
    },
  },
])('$form keep their ids when they are left out', ({ payload, after }) => {
  const request = payload()
  const images = wireImages(request)
  expect(images).toMatchObject([{ id: 'a:0', data, mime: 'image/png' }])
  images[0]?.omit()
  expect(request).toEqual(after)
  // The placeholder mustn't be taken for an image or for the label of one.
  expect(wireImages(request)).toEqual([])
})

test('images of several tool results follow in one message, also after one was left out', () => {
  const image = () => ({ type: 'image_url', image_url: { url } })
  const request = {
    messages: [
      { role: 'tool', content: text('a:0') },
      { role: 'tool', content: text('b:0', 'b:1') },
      {
        role: 'user',
        content: [{ type: 'text', text: 'Attached image(s) from tool result:' }, image(), image(), image()],
      },
      { role: 'user', content: [image()] },
    ],
  }
  const ids = () => wireImages(request).map(({ id }) => id)
  // The two tool messages collect `a:0`, `b:0` and `b:1`, which the three attached images take in
  // turn. The last user message has no label, so its image stays without an id.
  expect(ids()).toEqual(['a:0', 'b:0', 'b:1', undefined])
  wireImages(request)[1]?.omit()
  // The placeholder for `b:0` moves the list on past that id, so the next image is still `b:1` and
  // doesn't slip to `b:0`.
  expect(ids()).toEqual(['a:0', 'b:1', undefined])
})
