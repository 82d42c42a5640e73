import type { Model, TranscriptContext } from '@earendil-works/pi-ai'

/** Room for the summary, and what the framework keeps free beside it. */
const SUMMARY_TOKENS = 4000
const MARGIN_TOKENS = 4096
/** As the framework estimates. */
const CHARS_PER_TOKEN = 3.5

/**
 * A compaction sends the conversation as one text, which may be too long itself, for example after a change to a model
 * with a smaller window. The middle is left out then: the start holds what the person wants, the end what was done last.
 */
export async function fitSummaryRequest(
  model: Model<string>,
  context: TranscriptContext,
): Promise<TranscriptContext> {
  const [system, request, ...more] = context.messages
  if (!system || request?.role !== 'user' || typeof request.content === 'string' || more.length > 0)
    return context
  const [prompt] = request.content
  const end = prompt?.type === 'text' ? prompt.text.indexOf('\n</conversation>') : -1
  if (prompt?.type !== 'text' || !prompt.text.startsWith('<conversation>') || end < 0) return context

  const { estimateContextTokens } = await import('@earendil-works/pi-ai/utils/estimate')
  const needed = estimateContextTokens(context).tokens + MARGIN_TOKENS + SUMMARY_TOKENS
  const excess = Math.ceil((needed - model.contextWindow) * CHARS_PER_TOKEN)
  if (excess <= 0 || excess >= end) return context
  const from = Math.floor((end - excess) / 2)
  const text = `${prompt.text.slice(0, from)}\n[…]\n${prompt.text.slice(from + excess)}`
  return { ...context, messages: [system, { ...request, content: [{ type: 'text', text }] }] }
}
