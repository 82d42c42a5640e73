// A scripted reply in the protocols that coding-agent tools speak to their models.
import type { ScriptedCall, ScriptedReply } from '../support/scripted-model-server.ts'

/** A reply with every default filled in. */
export interface FullReply extends Pick<ScriptedReply, 'thinking' | 'text' | 'finish'> {
  id: string
  model: string
  calls: Required<ScriptedCall>[]
  usage: Required<NonNullable<ScriptedReply['usage']>>
}

/** A reply as server-sent events. A script may pause or cut the stream between the two parts. */
export interface ReplyStream {
  content: string[]
  ending: string[]
}

/** What a provider wants back with the thinking of an answer. */
export const SEALED = 'c2NyaXB0ZWQ='

type NamedEvent = { type: string } & Record<string, unknown>

/** `POST /v1/responses` */
export function responsesStream({ id, model, thinking, text, calls, usage }: FullReply): ReplyStream {
  const events: NamedEvent[] = []
  const output: object[] = []
  const addItem = (begun: object, deltas: NamedEvent[], done: object) => {
    const place = { output_index: output.length }
    const item = { id: `${id}-${output.length}`, ...begun }
    events.push(
      { type: 'response.output_item.added', ...place, item },
      ...deltas.map((delta) => ({ ...delta, ...place, item_id: item.id })),
      { type: 'response.output_item.done', ...place, item: { ...item, ...done } },
    )
    output.push({ ...item, ...done })
  }
  if (thinking)
    addItem(
      { type: 'reasoning', summary: [] },
      pieces(thinking).map((delta) => ({
        type: 'response.reasoning_summary_text.delta',
        summary_index: 0,
        delta,
      })),
      { summary: [{ type: 'summary_text', text: thinking }], encrypted_content: SEALED },
    )
  if (text)
    addItem(
      { type: 'message', role: 'assistant', content: [] },
      pieces(text).map((delta) => ({ type: 'response.output_text.delta', content_index: 0, delta })),
      { content: [{ type: 'output_text', text, annotations: [] }] },
    )
  for (const { id: call_id, name, args } of calls)
    if (typeof args === 'string')
      addItem({ type: 'custom_tool_call', call_id, name, input: '' }, [], { input: args })
    else
      addItem({ type: 'function_call', call_id, name, arguments: '' }, [], {
        arguments: JSON.stringify(args),
      })

  const counts = {
    input_tokens: usage.input,
    input_tokens_details: { cached_tokens: usage.cached },
    output_tokens: usage.output,
    output_tokens_details: { reasoning_tokens: 0 },
    total_tokens: usage.input + usage.output,
  }
  return {
    content: [{ type: 'response.created', response: { id, model } }, ...events].map(frame),
    ending: [
      frame({
        type: 'response.completed',
        response: { id, model, status: 'completed', output, usage: counts },
      }),
    ],
  }
}

/** `POST /v1/messages` */
export function messagesStream({ id, model, thinking, text, calls, usage, finish }: FullReply): ReplyStream {
  const blocks: { start: object; deltas: object[] }[] = []
  if (thinking !== undefined)
    blocks.push({
      start: { type: 'thinking', thinking: '', signature: '' },
      deltas: [
        ...pieces(thinking).map((piece) => ({ type: 'thinking_delta', thinking: piece })),
        { type: 'signature_delta', signature: SEALED },
      ],
    })
  if (text)
    blocks.push({
      start: { type: 'text', text: '' },
      deltas: pieces(text).map((piece) => ({ type: 'text_delta', text: piece })),
    })
  for (const call of calls)
    blocks.push({
      start: { type: 'tool_use', id: call.id, name: call.name, input: {} },
      deltas: pieces(JSON.stringify(call.args)).map((piece) => ({
        type: 'input_json_delta',
        partial_json: piece,
      })),
    })

  const input = { input_tokens: usage.input - usage.cached, cache_read_input_tokens: usage.cached }
  const message = { id, type: 'message', role: 'assistant', model, content: [], stop_reason: null }
  const stop_reason = finish === 'length' ? 'max_tokens' : calls.length > 0 ? 'tool_use' : 'end_turn'
  return {
    content: [
      { type: 'message_start', message: { ...message, usage: { ...input, output_tokens: 0 } } },
      ...blocks.flatMap(({ start, deltas }, index) => [
        { type: 'content_block_start', index, content_block: start },
        ...deltas.map((delta) => ({ type: 'content_block_delta', index, delta })),
        { type: 'content_block_stop', index },
      ]),
    ].map(frame),
    ending: [
      {
        type: 'message_delta',
        delta: { stop_reason, stop_sequence: null },
        usage: { output_tokens: usage.output },
      },
      { type: 'message_stop' },
    ].map(frame),
  }
}

/** `POST /v1/chat/completions` */
export function chatStream({ id, model, thinking, text, calls, usage, finish }: FullReply): ReplyStream {
  const chunk = (fields: object) =>
    `data: ${JSON.stringify({ id, object: 'chat.completion.chunk', created: 0, model, ...fields })}\n\n`
  const delta = (fields: object, reason: string | null = null) =>
    chunk({ choices: [{ index: 0, delta: fields, finish_reason: reason }] })
  const counts = {
    prompt_tokens: usage.input,
    completion_tokens: usage.output,
    total_tokens: usage.input + usage.output,
    prompt_tokens_details: { cached_tokens: usage.cached },
  }
  return {
    content: [
      delta({ role: 'assistant', content: '' }),
      ...pieces(thinking).map((piece) => delta({ reasoning_content: piece })),
      ...pieces(text).map((piece) => delta({ content: piece })),
      ...calls.flatMap(({ id, name, args }, index) => [
        delta({ tool_calls: [{ index, id, type: 'function', function: { name, arguments: '' } }] }),
        ...pieces(JSON.stringify(args)).map((piece) =>
          delta({ tool_calls: [{ index, function: { arguments: piece } }] }),
        ),
      ]),
    ],
    ending: [
      delta({}, finish ?? (calls.length > 0 ? 'tool_calls' : 'stop')),
      chunk({ choices: [], usage: counts }),
      'data: [DONE]\n\n',
    ],
  }
}

/** `POST /v1/models/…:streamGenerateContent` */
export function googleStream({ model, thinking, text, calls, usage, finish }: FullReply): ReplyStream {
  const chunk = (fields: object) => `data: ${JSON.stringify({ modelVersion: model, ...fields })}\n\n`
  const part = (fields: object) =>
    chunk({ candidates: [{ index: 0, content: { role: 'model', parts: [fields] } }] })
  return {
    content: [
      ...pieces(thinking).map((piece) => part({ text: piece, thought: true })),
      ...pieces(text).map((piece) => part({ text: piece })),
      ...calls.map(({ id, name, args }) =>
        part({ functionCall: { id, name, args }, thoughtSignature: SEALED }),
      ),
    ],
    ending: [
      chunk({
        candidates: [{ index: 0, finishReason: finish === 'length' ? 'MAX_TOKENS' : 'STOP' }],
        usageMetadata: { promptTokenCount: usage.input, candidatesTokenCount: usage.output },
      }),
    ],
  }
}

function frame(event: NamedEvent): string {
  return `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`
}

/** The text in short pieces, so that a client sees real deltas. */
function pieces(text = ''): string[] {
  return text.match(/[\s\S]{1,12}/gu) ?? []
}
