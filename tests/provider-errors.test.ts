import { createServer } from 'node:http'
import { stream } from '@earendil-works/pi-ai/compat'
import { expect, onTestFinished, test } from 'vitest'
import { assistantMessageError } from '../daemon/agent/agent-errors/index.ts'
import { closeServer, listen } from '../daemon/core/http/loopback.ts'
import { refusingPages } from '../daemon/core/network/page-answer.ts'
import { agentErrorText } from '../renderer/i18n/agent-error.ts'
import { setLanguageLive } from '../renderer/i18n/language.ts'
import { plainModel } from './support/agent/plain-model.ts'

const SIGN_IN = ['Sign-in failed', '身份验证失败']
const ACCESS = ['Access denied', '访问被拒绝']
const QUOTA = ['Quota used up', '额度已用完']
const PAUSE = ['Too many requests', '请求过于频繁']
const NO_MODEL = ['Model not available', '模型不可用']
const REFUSED = ['The provider refused the request', '服务商拒绝了请求']
const CONTEXT = ['Too much for this model', '超出模型的上下文长度']
const CONTENT = ['The content was refused', '内容被拒绝']
const PAGE = ['A web page answered', '收到的是网页']
const DOWN = ['The provider is not available', '服务商暂不可用']

const openai = (message: string, type: string, code: string | null) => ({
  error: { message, type, param: null, code },
})
const anthropic = (type: string, message: string, more = {}) => ({
  type: 'error',
  error: { type, message, ...more },
  request_id: 'req_1',
})
const google = (code: number, status: string, message: string, ...details: object[]) => ({
  error: { code, message, status, details },
})
const xaiCredit = { code: 'x', error: 'Your team 1 has either used all available credits or …' }

/** What providers answer, by the API that they speak. A body with the status 200 comes in the middle of an answer. */
const ANSWERS: Record<string, [says: string[], status: number, body: object | string][]> = {
  'openai-completions': [
    [PAGE, 200, '<!doctype html><title>Relay</title>'],
    [
      PAUSE,
      200,
      `data: ${JSON.stringify(openai('Rate limit reached', 'tokens', 'rate_limit_exceeded'))}\n\n`,
    ],
    [PAGE, 404, '<!doctype html><title>Not found</title>'],
    [DOWN, 502, '<!doctype html><title>Bad gateway</title>'],
    [
      SIGN_IN,
      401,
      openai('Incorrect API key provided: sk-a***z.', 'invalid_request_error', 'invalid_api_key'),
    ],
    [SIGN_IN, 401, { detail: 'Unauthorized' }],
    [SIGN_IN, 400, { code: 'x', error: 'Incorrect API key provided: xa***B.' }],
    [
      ACCESS,
      403,
      openai('Region not supported', 'request_forbidden', 'unsupported_country_region_territory'),
    ],
    [QUOTA, 429, openai('You exceeded your current quota', 'insufficient_quota', 'credit_balance_exhausted')],
    [QUOTA, 402, openai('Insufficient Balance', 'unknown_error', 'invalid_request_error')],
    [QUOTA, 403, xaiCredit],
    [QUOTA, 429, xaiCredit],
    [QUOTA, 403, { error: { code: 403, message: 'Refused', metadata: { limit_source: 'key' } } }],
    [QUOTA, 403, openai('Your account has an overdue balance.', 'Forbidden', 'AccountOverdueError')],
    [QUOTA, 429, openai('Your free trial quota is exhausted.', 'TooManyRequests', 'QuotaExceeded')],
    [QUOTA, 429, { error: { code: '1113', message: '您的账户已欠费，请充值后重试' } }],
    [QUOTA, 401, openai('该令牌额度已用尽', 'new_api_error', '')],
    [PAUSE, 429, openai('Rate limit reached for x', 'tokens', 'rate_limit_exceeded')],
    [PAUSE, 429, openai('Tokens per minute limit exceeded', 'too_many_tokens_error', 'token_quota_exceeded')],
    [PAUSE, 429, { object: 'error', message: 'Rate limit exceeded', type: 'rate_limited', code: '1300' }],
    [NO_MODEL, 404, openai('The model x does not exist', 'invalid_request_error', 'model_not_found')],
    [
      NO_MODEL,
      503,
      openai('分组 default 下模型 x 无可用渠道（distributor）', 'new_api_error', 'model_not_found'),
    ],
    [NO_MODEL, 500, openai('model requires more system memory (5.3 GiB) than …', 'api_error', null)],
    [
      CONTEXT,
      400,
      openai("This model's maximum context length is 4096 tokens.", 'x', 'context_length_exceeded'),
    ],
    [CONTEXT, 400, { error: 'The number of tokens to keep … is greater than the context length' }],
    [CONTEXT, 400, { error: 'Cannot truncate prompt with n_keep (15028) >= n_ctx (7424)' }],
    [
      CONTEXT,
      200,
      { error: { message: 'The number of tokens to keep … is greater than the context length' } },
    ],
    [
      CONTEXT,
      400,
      { code: 20015, message: 'length of prompt_tokens (2) must be less than max_seq_len (1).' },
    ],
    [CONTEXT, 400, { code: 'x', error: "This model's maximum prompt length is 131072 but …" }],
    [REFUSED, 400, openai('Invalid content type.', 'invalid_request_error', null)],
    [REFUSED, 500, openai('image input is not supported', 'server_error', null)],
    [
      REFUSED,
      400,
      { error: { message: 'Failed to call a function.', failed_generation: 'Not enough credits' } },
    ],
    [REFUSED, 422, { detail: [{ msg: 'Field required', input: { content: 'Not enough credits' } }] }],
    [CONTENT, 400, openai('Your request was rejected.', 'invalid_request_error', 'invalid_prompt')],
    [
      CONTENT,
      400,
      { error: { code: 'content_filter', innererror: { code: 'ResponsibleAIPolicyViolation' } } },
    ],
    [CONTENT, 403, { error: { code: 403, message: 'Refused', metadata: { flagged_input: 'x' } } }],
    [CONTENT, 200, { id: 'x', choices: [{ index: 0, delta: {}, finish_reason: 'content_filter' }] }],
    [DOWN, 503, openai('Overloaded', 'service_unavailable_error', 'server_is_overloaded')],
    [DOWN, 498, openai('Full', 'capacity', 'capacity_exceeded')],
    [DOWN, 200, openai('The server had an error', 'server_error', 'server_error')],
    [DOWN, 200, { id: 'x', choices: [{ index: 0, delta: { content: 'a' }, finish_reason: 'error' }] }],
  ],
  'openai-responses': [
    [PAGE, 200, '<!doctype html>'],
    [
      CONTENT,
      200,
      {
        type: 'response.incomplete',
        response: { status: 'incomplete', incomplete_details: { reason: 'content_filter' } },
      },
    ],
    [PAUSE, 200, { type: 'error', code: 'rate_limit_exceeded', message: 'Rate limit reached' }],
    [
      DOWN,
      200,
      { type: 'response.failed', response: { error: { code: 'server_error', message: 'Failed' } } },
    ],
  ],
  'anthropic-messages': [
    [PAGE, 200, '<!doctype html>'],
    [SIGN_IN, 401, anthropic('authentication_error', 'invalid x-api-key')],
    [ACCESS, 403, anthropic('permission_error', 'Your API key lacks a right')],
    [QUOTA, 400, anthropic('invalid_request_error', 'Your credit balance is too low to access the API.')],
    [QUOTA, 400, anthropic('invalid_request_error', 'You have reached your specified API usage limits.')],
    [
      QUOTA,
      429,
      anthropic('rate_limit_error', 'Capped', { details: { error_code: 'enforced_spend_limit_reached' } }),
    ],
    [PAUSE, 429, anthropic('rate_limit_error', 'This would exceed the rate limit')],
    [CONTEXT, 400, anthropic('invalid_request_error', 'prompt is too long: 208310 tokens > 200000 maximum')],
    [NO_MODEL, 404, anthropic('not_found_error', 'model: x')],
    [DOWN, 529, anthropic('overloaded_error', 'Overloaded')],
    [DOWN, 200, anthropic('overloaded_error', 'Overloaded')],
  ],
  'google-generative-ai': [
    [PAGE, 200, '<!doctype html>'],
    [SIGN_IN, 400, google(400, 'INVALID_ARGUMENT', 'API key not valid.', { reason: 'API_KEY_INVALID' })],
    [ACCESS, 403, google(403, 'PERMISSION_DENIED', 'Your project has been denied access.')],
    [ACCESS, 400, google(400, 'FAILED_PRECONDITION', 'User location is not supported for the API use.')],
    [QUOTA, 402, google(402, 'RESOURCE_EXHAUSTED', 'Your prepayment credits are depleted.')],
    [QUOTA, 429, google(429, 'RESOURCE_EXHAUSTED', 'You exceeded your quota', { quotaId: 'RequestsPerDay' })],
    [
      PAUSE,
      429,
      google(429, 'RESOURCE_EXHAUSTED', 'You exceeded your current quota', { quotaId: 'PerMinute' }),
    ],
    [CONTENT, 200, { promptFeedback: { blockReason: 'SAFETY' } }],
    [CONTENT, 200, { candidates: [{ finishReason: 'PROHIBITED_CONTENT' }] }],
    [CONTENT, 200, { candidates: [{ finishReason: 'RECITATION' }] }],
    [CONTEXT, 400, google(400, 'INVALID_ARGUMENT', 'The input token count (1200293) exceeds the maximum')],
    [NO_MODEL, 404, google(404, 'NOT_FOUND', 'models/x is not found for API version v1beta')],
    [DOWN, 503, google(503, 'UNAVAILABLE', 'The model is overloaded.')],
    [DOWN, 200, google(503, 'UNAVAILABLE', 'The model is overloaded.')],
  ],
}

test.each(Object.entries(ANSWERS))('what went wrong is told in plain words: %s', async (api, answers) => {
  let status = 0
  let body: object | string = {}
  const server = createServer((request, response) => {
    request.resume().on('end', () => {
      if (typeof body === 'string') {
        response.writeHead(status, { 'content-type': 'text/html; charset=utf-8' }).end(body)
        return
      }
      const isStream = status === 200
      response.writeHead(status, { 'content-type': isStream ? 'text/event-stream' : 'application/json' })
      const event = api === 'anthropic-messages' ? 'event: error\n' : ''
      response.end(isStream ? `${event}data: ${JSON.stringify(body)}\n\n` : JSON.stringify(body))
    })
  })
  const baseUrl = await listen(server, 0)
  onTestFinished(() => closeServer(server))
  const model = plainModel(api, baseUrl)

  const told: (typeof answers)[number][] = []
  for (const answer of answers) {
    ;[, status, body] = answer
    const messages = [{ role: 'user' as const, content: 'Hello', timestamp: 0 }]
    const failed = await stream(
      model,
      { messages },
      { apiKey: 'x', maxRetries: 0, fetch: refusingPages(fetch) },
    ).result()
    const error = assistantMessageError(failed)
    const title = (language: 'en' | 'zh-CN') => {
      setLanguageLive(language)
      return agentErrorText(error).title
    }
    told.push([[title('en'), title('zh-CN')], status, body])
  }
  expect(told).toEqual(answers)
})
