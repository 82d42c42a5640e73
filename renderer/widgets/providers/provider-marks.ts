interface Mark {
  src: string
  /** Monochrome marks are dark and turn light with the appearance. */
  tone: 'color' | 'monochrome'
}

const LOGOS = import.meta.glob<string>('./logos/*.svg', { eager: true, query: '?inline', import: 'default' })

/** The logos by the ids of the providers that use them; without ids the logo's own name is the id. */
const COLOR = {
  'amazon-bedrock': [],
  'ant-ling': [],
  azure: [],
  cerebras: [],
  cloudflare: ['cloudflare-ai-gateway', 'cloudflare-workers-ai'],
  deepseek: [],
  fireworks: [],
  google: [],
  'google-vertex': [],
  huggingface: [],
  kimi: ['kimi-coding'],
  minimax: ['minimax', 'minimax-cn', 'minimax-video-cn', 'minimax-video-global'],
  meshy: [],
  tripo: [],
  mistral: [],
  nvidia: [],
  codex: ['openai-codex', 'codex-cli'],
  'claude-code': ['claude-code-cli'],
  qwen: ['qwen-token-plan', 'qwen-token-plan-cn', 'qwen-token-plan-individual'],
  together: [],
  volcengine: ['volcengine-ark', 'volcengine-tts'],
  byteplus: ['byteplus-modelark'],
}
const MONOCHROME = {
  anthropic: [],
  baseten: [],
  elevenlabs: [],
  github: [],
  'github-copilot': [],
  groq: [],
  hyper3d: ['hyper3d', 'cloud-hyper3d'],
  ollama: [],
  lmstudio: [],
  moonshotai: ['moonshotai', 'moonshotai-cn'],
  openai: [],
  opencode: ['opencode-cli', 'opencode', 'opencode-go'],
  openrouter: [],
  vercel: ['vercel-ai-gateway'],
  xai: [],
  xiaomi: ['xiaomi', 'xiaomi-token-plan-ams', 'xiaomi-token-plan-cn', 'xiaomi-token-plan-sgp'],
  zai: ['zai', 'zai-coding-cn'],
}

export const PROVIDER_MARKS: ReadonlyMap<string, Mark> = new Map([
  ...marks(COLOR, 'color'),
  ...marks(MONOCHROME, 'monochrome'),
])

function marks(logos: Record<string, string[]>, tone: Mark['tone']): [string, Mark][] {
  return Object.entries(logos).flatMap(([logo, providers]) => {
    const mark = { src: LOGOS[`./logos/${logo}.svg`]!, tone }
    return (providers.length > 0 ? providers : [logo]).map((provider): [string, Mark] => [provider, mark])
  })
}
