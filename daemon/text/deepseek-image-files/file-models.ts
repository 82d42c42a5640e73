export const DEEPSEEK_ORIGIN = 'https://api.deepseek.com'
const BASE_PATHS = new Set(['/', '/v1', '/v1/', '/beta', '/beta/'])

/** Whether images reach a model as files uploaded to DeepSeek. */
export function isDeepSeekFileModel(model: { api: string; baseUrl?: string } | undefined): boolean {
  if (model?.api !== 'openai-completions' && model?.api !== 'openai-responses') return false
  const url = officialUrl(model.baseUrl ?? '')
  return url !== undefined && BASE_PATHS.has(url.pathname)
}

/** An address of DeepSeek's own API without anything that could send it elsewhere. */
export function officialUrl(text: string): URL | undefined {
  const url = URL.parse(text)
  if (url?.origin !== DEEPSEEK_ORIGIN) return undefined
  return url.username || url.password || url.search || url.hash ? undefined : url
}
