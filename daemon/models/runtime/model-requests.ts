import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { keepingKeys } from '../../core/network/keeping-keys.ts'
import { CLIENT_IDENTITY } from './client-identity.ts'

/** What holds for every request to a language model: those of conversations, and single answers. */
export function prepareModelRequests(runtime: ModelRuntime) {
  const send = runtime.streamSimple.bind(runtime)
  runtime.streamSimple = (model, context, options) =>
    send(model, context, {
      ...options,
      // Headers would be too strong for this: some sign-ins work only under the name of the provider's own tool.
      identity: CLIENT_IDENTITY,
      // This one's adapter takes no client function.
      ...(model.api !== 'bedrock-converse-stream' && {
        fetch: keepingKeys(options?.fetch ?? fetch),
      }),
    })
}
