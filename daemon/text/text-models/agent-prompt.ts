import type { ImageContent } from '@earendil-works/pi-ai'
import type { TextMessage } from './model-messages.ts'

/** A conversation as the one message that an outside coding agent takes. */
export function agentPrompt(messages: readonly TextMessage[]): string {
  let count = 0
  const told = messages.map(({ role, text, images = [] }) => {
    if (role === 'assistant' || images.length === 0) return { role, text }
    const names = images.map(({ label }) => `image ${++count}${label ? ` (${label})` : ''}`)
    return { role, text: `${text}\n\nAttached images: ${names.join('; ')}.` }
  })
  const last = told.at(-1)
  if (!last) return ''
  if (last.role === 'user' && told.length === 1) return last.text

  const earlier = last.role === 'user' ? told.slice(0, -1) : told
  const transcript = earlier.map(({ role, text }) => `${role === 'user' ? 'User' : 'Assistant'}: ${text}`)
  const task =
    last.role === 'user'
      ? ['Answer the following message.', last.text]
      : ["Continue the assistant's last message."]
  return ['This is the conversation so far.', ...transcript, ...task].join('\n\n')
}

/** In the order in which the prompt counts them. */
export function agentImages(messages: readonly TextMessage[]): ImageContent[] {
  return messages
    .filter(({ role }) => role === 'user')
    .flatMap(({ images = [] }) => images.map(({ data, mimeType }) => ({ type: 'image', data, mimeType })))
}
