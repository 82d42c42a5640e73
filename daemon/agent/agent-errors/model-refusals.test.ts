import { expect, test } from 'vitest'
import { isImageRefused, isWindowFull, namedWindow } from './model-refusals.ts'

test.each([
  ['request (33558 tokens) exceeds the available context size (32768 tokens), try increasing it', 32_768],
  ['{"type":"exceed_context_size_error","n_prompt_tokens":33558,"n_ctx":32768}', 32_768],
  ['… is greater than the context length (n_keep: 13055>= n_ctx: 4096). Try to load the model with …', 4096],
  [
    '… when context the overflows. However, the model is loaded with context length of only 7866 tokens',
    7866,
  ],
  ['The input has 33080 tokens, but the context length only supports 32768 tokens.', 32_768],
  ["The input (61709 tokens) is longer than the model's context length (40960 tokens).", 40_960],
  ["However, the model's context length is only 32768 tokens, resulting in a maximum input …", 32_768],
  ['Requested tokens (9437) exceed context window of 8192', 8192],
  ['Prompt too long: prompt_tokens=41911 context_limit=32768', 32_768],
  ["This model's maximum prompt length is 131072 but the request contains 537812 tokens.", 131_072],
  ['Range of input length should be [1, 30720]', 30_720],
  ['prompt is too long: 208310 tokens > 200000 maximum', 200_000],
  ['maximum context length of 16,000 tokens', 16_000],
  ['maximum context length is 1\u202f000\u202f000 tokens', 1_000_000],
  ['maximum context length is 16.384.', 16_384],
  ['maximum context length is 16k', 16_000],
  ['maximum context length of 1M tokens', undefined],
  ['prompt too long; exceeded max context length by 123 tokens', undefined],
  ['input length and `max_tokens` exceed context limit: 188240 + 21333 > 200000', undefined],
  ['Your input exceeds the context window of this model.', undefined],
])('"%s" names a window of %s', (refusal, window) => {
  expect(isWindowFull(refusal)).toBe(true)
  expect(namedWindow(refusal)).toBe(window)
})

test.each([
  'Rate limit reached on tokens per min (TPM): Limit 30,000, Used 28,000, Requested 5,000.',
  'Please reduce the prompt length or the maximum tokens requested, or try again later.',
  'Prompt tokens limit exceeded: 41592 > 1234. To increase, visit …',
  'max_tokens: 128000 > 64000, which is the maximum allowed number of output tokens',
  'Range of max_tokens should be [1, 8192]',
  'context deadline exceeded (Client.Timeout exceeded while awaiting headers)',
  'Extra usage is required for long context requests.',
  'image exceeds 5 MB maximum: 6291456 bytes > 5242880 bytes',
  'At most 10 images may be provided in one prompt',
  'unsupported image format',
  'The 1M token context window is only available for organizations in usage tier 4.',
  'Failed to load model. {"errorData":{"n_ctx":1048576,"n_batch":512,"n_gpu_layers":81}}',
  "Extra inputs are not permitted, 'input': 'The context window is full, and it does not support images'",
])('"%s" is about something else', (refusal) => {
  expect([isWindowFull(refusal), isImageRefused(refusal)]).toEqual([false, false])
})
