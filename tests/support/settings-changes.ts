import type { TestService } from './test-service.ts'

const VENDORS = 'PUT /settings/models/providers'
/** Nothing listens here. */
const NOWHERE = 'http://127.0.0.1:9'

/** A change of every kind of settings, by method and path. `secret` makes the keys and passwords in them. */
export function settingsChanges(secret: (name: string) => string): Record<string, object> {
  const vendors = ['meshy', 'tripo', 'hyper3d', 'elevenlabs', 'volcengine-tts']
  const keyed = [...vendors, 'volcengine-ark/seedance-key', 'minimax-video-cn/minimax-key']
  return {
    'PUT /settings/questions': { delaySeconds: 60 },
    'PUT /settings/file-history': { autoClearDays: 7 },
    'PUT /settings/agent-instructions': { custom: 'Be brief' },
    'PUT /settings/onboarding': { status: 'skipped', step: 'welcome' },
    'PUT /settings/project-location': { location: null },
    'PUT /settings/external-agents': { enabled: true },
    'PUT /settings/browser': { shortcuts: [], hiddenPluginShortcuts: [], searchEngine: 'bing' },
    'PUT /settings/network': {
      mode: 'manual',
      proxyUrl: `http://127.0.0.1:9`,
      noProxy: '127.0.0.1,localhost',
    },
    'PUT /settings/web-search': {
      enabled: true,
      provider: 'custom',
      fallback: false,
      exaApiKey: secret('exa'),
      parallelApiKey: secret('parallel'),
      custom: { name: 'Own', endpoint: `${NOWHERE}/search`, toolName: 'search', apiKey: secret('search') },
    },
    'PUT /settings/plugin-market': { index: NOWHERE, extra: [], download: 'auto', proxy: '' },
    [`${VENDORS}/openai/endpoint`]: { baseUrl: `${NOWHERE}/v1` },
    [`${VENDORS}/openai/transport`]: { mode: 'sse' },
    [`${VENDORS}/openai/images`]: {
      mode: 'separate',
      baseUrl: `${NOWHERE}/v1`,
      apiKey: secret('images'),
      models: [],
    },
    ...Object.fromEntries(keyed.map((path) => [`${VENDORS}/${path}`, { apiKey: secret(path) }])),
    'PATCH /agent-runtimes/codex-cli': { enabled: false },
    'POST /connections': {
      displayName: 'Notes',
      definition: { command: 'node', args: ['-e', ''], env: { KEY: secret('connection') } },
    },
  }
}

export async function changeSettings(service: TestService, secret: (name: string) => string) {
  for (const [line, body] of Object.entries(settingsChanges(secret))) {
    const [method, path] = line.split(' ') as [string, string]
    await service.ask(path, body, method)
  }
}
