/** The agent framework renamed these providers. Conversations from before keep the old ids for good. */
const RENAMED: Record<string, string> = { 'azure-openai-responses': 'azure' }

/** The id that a provider of a stored conversation has now. */
export function currentProviderId(provider: string): string {
  return RENAMED[provider] ?? provider
}
