import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { keepingKeys } from '../../core/network/keeping-keys.ts'
import { refusingPages } from '../../core/network/page-answer.ts'
import { AnswerEnds } from './answer-ends.ts'
import { plainChat } from './chat-streams.ts'
import { CLIENT_IDENTITY } from './client-identity.ts'

/** What holds for every request to a language model: those of conversations, and single answers. */
export function prepareModelRequests(runtime: ModelRuntime) {
  const send = runtime.streamSimple.bind(runtime)
  const ends = new AnswerEnds()
  runtime.streamSimple = (model, context, options) => {
    const request = refusingPages(keepingKeys(ends.complete(options?.fetch ?? fetch, model)))
    return send(model, context, {
      ...options,
      // Not sent as headers: some sign-ins work only with the user agent of the provider's own tool.
      identity: CLIENT_IDENTITY,
      // The Bedrock adapter accepts no `fetch` option.
      ...(model.api !== 'bedrock-converse-stream' && {
        fetch: model.api === 'openai-completions' ? plainChat(request) : request,
      }),
    })
  }
}
