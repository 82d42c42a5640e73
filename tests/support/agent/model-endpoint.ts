// A local endpoint that speaks the real protocols of model providers: lists, and answers as streams.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { closeServer, listen } from '../../../daemon/core/http/loopback.ts'

/**
 * `body` is the parsed JSON, or undefined for a request without a body, such as one for the list
 * of models.
 */
export interface EndpointRequest {
  path: string
  headers: IncomingMessage['headers']
  body: unknown
}

/**
 * Both arrays are the live ones and go on growing. A request for an answer is the same object in
 * each of them.
 */
export interface ModelEndpoint {
  origin: string
  requests: EndpointRequest[]
  /** Those that ask for an answer. */
  prompts: EndpointRequest[]
  /** Fails the coming requests for answers with these statuses, one each, and repeats their headers. */
  failNext(...statuses: number[]): void
  close(): Promise<void>
}

/** Answers every question with `text`, on the paths of chat completions, responses, messages and Google's API. */
export async function startModelEndpoint({
  models = ['local'],
  text = 'Hello there',
} = {}): Promise<ModelEndpoint> {
  const requests: EndpointRequest[] = []
  const prompts: EndpointRequest[] = []
  const failures: number[] = []
  const reply = async (incoming: IncomingMessage, response: ServerResponse) => {
    let body = ''
    // With the encoding set on the stream, a character whose bytes are split between two pieces is
    // still decoded as one.
    for await (const piece of incoming.setEncoding('utf8')) body += piece
    // Only the path decides the answer, so a query such as `?alt=sse` is dropped. The base is
    // there because `incoming.url` has no host.
    const path = new URL(incoming.url!, 'http://local').pathname
    const request = { path, headers: incoming.headers, body: body ? JSON.parse(body) : undefined }
    // Recorded before anything is answered, so a test also sees the requests that were made to
    // fail.
    requests.push(request)
    // Every GET counts as a question for the list of models, whatever its path. It uses up none of
    // the failures that are lined up.
    if (incoming.method === 'GET') return json(response, 200, modelList(path, models))

    prompts.push(request)
    // Takes one status from the front of the queue. After `failNext(500, 429)` the next prompt
    // gets 500, the one after it 429, and the third a normal answer.
    const status = failures.shift()
    if (status)
      return json(response, status, {
        error: { message: `Status ${status} for ${Object.values(incoming.headers).join()}` },
      })
    const events = answer(path, text)
    // The request is already among the prompts at this point, so a wrong path can be found there
    // as well as in the 404.
    if (!events) return json(response, 404, { error: { message: `Nothing at ${path}` } })
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    for (const event of events) {
      // Events with a `type` also get an `event:` line, as the Responses and Messages protocols
      // have it. Chunks of chat completions and Google's answers carry only data. The check for an
      // object comes first because `in` throws on a string, and the string `[DONE]` is written as
      // it is, without JSON quotes.
      const name = typeof event === 'object' && 'type' in event ? `event: ${String(event.type)}\n` : ''
      response.write(`${name}data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`)
    }
    response.end()
  }
  const server = createServer((incoming, response) => void reply(incoming, response))
  // Port 0 lets the system choose a free port, so several endpoints can run at once.
  const origin = await listen(server, 0)
  return {
    origin,
    requests,
    prompts,
    // `push` returns the new length, and `void` drops it to fit the declared type.
    failNext: (...statuses) => void failures.push(...statuses),
    close: () => closeServer(server),
  }
}

function json(response: ServerResponse, status: number, body: unknown) {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
}

function modelList(path: string, ids: string[]) {
  // Google's list puts a prefix before each name, so "local" is listed as "models/local".
  if (path.startsWith('/v1beta'))
    return {
      models: ids.map((id) => ({
        name: `models/${id}`,
        displayName: id,
        supportedGenerationMethods: ['generateContent'],
      })),
    }
  // The other protocols share this one shape: `object` belongs to OpenAI's lists, and `has_more:
  // false` tells a client that reads page by page to stop.
  return { object: 'list', has_more: false, data: ids.map((id) => ({ id, object: 'model' })) }
}

function answer(path: string, text: string): (object | string)[] | undefined {
  if (path === '/v1/chat/completions') return chatCompletion(text)
  if (path === '/v1/responses') return responsesAnswer(text)
  if (path === '/v1/messages') return messagesAnswer(text)
  // Google's path contains the name of the model, as in
  // `/v1beta/models/local:streamGenerateContent`, so only its end can be compared.
  if (path.endsWith(':streamGenerateContent')) return googleAnswer(text)
  return undefined
}

function chatCompletion(text: string) {
  // The finish reason stays null until the last chunk. The text comes whole in the first chunk,
  // the second has an empty delta with "stop", and `[DONE]` closes the stream.
  const chunk = (delta: object, finish: string | null = null) => ({
    id: 'chat-1',
    object: 'chat.completion.chunk',
    created: 0,
    model: 'local',
    choices: [{ index: 0, delta, finish_reason: finish }],
  })
  return [chunk({ role: 'assistant', content: text }), chunk({}, 'stop'), '[DONE]']
}

/** The events of an answer over the Responses interface. */
export function responsesAnswer(text: string) {
  // The id is the same at every stage, which lets a client tie the pieces of text and the finished
  // item to the message that was announced.
  const message = (status: string, content: object[]) => ({
    type: 'message',
    id: 'message-1',
    role: 'assistant',
    status,
    content,
  })
  const part = { type: 'output_text', text, annotations: [] }
  const done = message('completed', [part])
  const place = { output_index: 0, content_index: 0, item_id: 'message-1' }
  const usage = {
    input_tokens: 3,
    output_tokens: 2,
    total_tokens: 5,
    input_tokens_details: { cached_tokens: 0 },
  }
  // The order follows the protocol: an item is announced before its part, a part before its text,
  // and each is closed in reverse. The full text appears in the delta and again in every closing
  // event, so these have to agree. The numbers come from the position in the array and run from 0
  // to 7, so a new event shifts those after it.
  return [
    { type: 'response.created', response: { id: 'response-1', status: 'in_progress', output: [] } },
    { type: 'response.output_item.added', output_index: 0, item: message('in_progress', []) },
    { type: 'response.content_part.added', ...place, part: { ...part, text: '' } },
    { type: 'response.output_text.delta', ...place, delta: text },
    { type: 'response.output_text.done', ...place, text },
    { type: 'response.content_part.done', ...place, part },
    { type: 'response.output_item.done', output_index: 0, item: done },
    {
      type: 'response.completed',
      response: { id: 'response-1', status: 'completed', output: [done], usage },
    },
  ].map((event, index) => ({ ...event, sequence_number: index }))
}

function messagesAnswer(text: string) {
  // The tokens are reported in two places: 3 for the input at the start, and 2 for the output in
  // `message_delta`, once the answer is complete.
  const usage = { input_tokens: 3, output_tokens: 0 }
  const message = { id: 'message-1', type: 'message', role: 'assistant', model: 'local', content: [], usage }
  return [
    { type: 'message_start', message },
    { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
    { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } },
    { type: 'content_block_stop', index: 0 },
    {
      type: 'message_delta',
      delta: { stop_reason: 'end_turn', stop_sequence: null },
      usage: { output_tokens: 2 },
    },
    { type: 'message_stop' },
  ]
}

function googleAnswer(text: string) {
  const usageMetadata = { promptTokenCount: 3, candidatesTokenCount: 2, totalTokenCount: 5 }
  // A single chunk carries the text, the finish reason and the usage, with 3 + 2 = 5 tokens in
  // total. The end of the response closes the stream.
  return [
    {
      candidates: [{ index: 0, content: { role: 'model', parts: [{ text }] }, finishReason: 'STOP' }],
      usageMetadata,
    },
  ]
}
