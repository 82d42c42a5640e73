import { expect, test } from 'vitest'
import { outputDecoder } from './output-decoder.ts'

test('on Chinese Windows the line that names a missing program can be read, and UTF-8 as well', () => {
  const missing = Buffer.from("'vite' \xB2\xBB\xCA\xC7\xC4\xDA\xB2\xBF\xC3\xFC\xC1\xEE\r\n", 'latin1')
  const decode = outputDecoder(true)
  const ready = Buffer.from('准备好了 ✓')
  expect([missing, ready.subarray(0, 4), ready.subarray(4)].map(decode).join('')).toBe(
    "'vite' 不是内部命令\r\n准备好了 ✓",
  )
  expect(outputDecoder(false)(missing)).toContain('\uFFFD')
})
