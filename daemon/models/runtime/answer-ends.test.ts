import { createServer } from 'node:http'
import { setImmediate } from 'node:timers/promises'
import { stream } from '@earendil-works/pi-ai/compat'
import { expect, onTestFinished, test } from 'vitest'
import {
  chatStream,
  messagesStream,
  responsesStream,
} from '../../../tests/outside-agents/scripted-streams.ts'
import { plainModel } from '../../../tests/support/agent/plain-model.ts'
import { closeServer, listen } from '../../core/http/loopback.ts'
import { AnswerEnds } from './answer-ends.ts'

const reply = {
  id: 'a',
  model: 'x',
  text: 'Größer.',
  calls: [{ id: 'c', name: 'bash', args: { command: 'echo one' } }],
  usage: { input: 7, output: 3, cached: 0 },
}
const WHOLE = ['Größer.', { command: 'echo one' }]

/** What a relay does after the events that it sends. */
type Then = 'ends' | 'cuts' | 'stays open'

/** A relay that answers each request with the next of these. */
async function relayed(api: string, answers: [events: string[], then: Then][]) {
  const left = answers.values()
  const server = createServer((request, response) => {
    const [events, then] = left.next().value!
    request.resume().on('end', () => {
      response.writeHead(200, { 'content-type': 'text/event-stream' })
      for (const byte of Buffer.from(events.join(''))) response.write(Uint8Array.of(byte))
      if (then === 'ends') response.end()
      if (then === 'cuts') response.write('data: {"ty', () => response.destroy())
    })
  })
  const baseUrl = await listen(server, 0)
  onTestFinished(() => closeServer(server))
  const model = plainModel(api, baseUrl)
  return { model, request: new AnswerEnds().complete(fetch, model) }
}

async function answers(api: string, ...sent: [events: string[], then: Then][]) {
  const { model, request } = await relayed(api, sent)
  const messages = [{ role: 'user' as const, content: 'Hello', timestamp: 0 }]
  const told: unknown[] = []
  for (const _ of sent) {
    const options = { apiKey: 'x', maxRetries: 0, fetch: request }
    const { stopReason, content } = await stream(model, { messages }, options).result()
    const parts = content.map((part) =>
      part.type === 'toolCall' ? part.arguments : 'text' in part && part.text,
    )
    told.push(stopReason === 'error' ? 'broken' : parts)
  }
  return told
}

const chat = chatStream(reply)
const responses = responsesStream(reply)
const messages = messagesStream(reply)

test.each([
  { api: 'openai-completions', ...chat, reason: chat.ending[0]! },
  { api: 'openai-responses', ...responses, reason: responses.ending[0]! },
  { api: 'anthropic-messages', ...messages, reason: messages.ending[0]! },
])('an answer is whole once its reason has come: $api', async ({ api, content, ending, reason }) => {
  const explained = [...content, reason]
  const all = [...content, ...ending]
  const told = await answers(
    api,
    [explained, 'ends'],
    [explained, 'cuts'],
    [all, 'stays open'],
    [all, 'cuts'],
    [content, 'ends'],
    [content, 'cuts'],
    [content.slice(0, -2), 'cuts'],
  )
  expect(told).toEqual([WHOLE, WHOLE, WHOLE, WHOLE, 'broken', 'broken', 'broken'])

  const { request, model } = await relayed(api, [[all, 'ends']])
  expect(await (await request(model.baseUrl)).text()).toBe(all.join(''))
})

test('a reason that comes with every piece of an answer does not make it whole', async () => {
  const pieces = chat.content.map((event) => event.replace('"finish_reason":null', '"finish_reason":"stop"'))
  expect(await answers('openai-completions', [pieces, 'cuts'])).toEqual(['broken'])
})

test('a relay that never gives a reason over Responses breaks off only within a part of the answer', async () => {
  const { content } = responses
  const told = await answers(
    'openai-responses',
    [content.slice(0, -1), 'ends'],
    [content, 'ends'],
    [[...content, ': ping\n\n', 'data: {"type":"keepalive"}\n\n'], 'ends'],
  )
  expect(told).toEqual(['broken', WHOLE, WHOLE])
})

test('an answer that is cancelled between two events closes its connection', async () => {
  const closed = Promise.withResolvers<void>()
  const server = createServer((_, response) => {
    response.on('close', closed.resolve)
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write(chat.content[0])
  })
  const model = plainModel('openai-completions', await listen(server, 0))
  onTestFinished(() => closeServer(server))
  const { body } = await new AnswerEnds().complete(fetch, model)(model.baseUrl)
  const reader = body!.getReader()
  await reader.read()
  void reader.read()
  await setImmediate() // the second read now waits for the relay
  await reader.cancel()
  await closed.promise
})

test('a relay that leaves out the last event over Anthropic may keep the connection open', async () => {
  const explained = [...messages.content, messages.ending[0]!]
  expect(await answers('anthropic-messages', [explained, 'stays open'])).toEqual([WHOLE])
})
