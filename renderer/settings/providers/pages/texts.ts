/*
 * Registers the English and Chinese wording of the provider pages with the shared dictionary. The
 * work happens on import: nothing is exported, and a module that needs these texts imports this
 * one for its side effect, as ProviderDetailHeader and the plugin's provider list do. Components
 * then look up a text by its path through t. The call has to run before the first lookup, which an
 * import at the top of the module ensures, since imported modules are evaluated before the code
 * that imports them.
 */
import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  agents: { open: ['Open Agents settings', '打开 Agent 设置'] },
  balance: {
    available: ['Available', '可用'],
    credits: ['{{amount}} credits', '{{amount}} 积分'],
    error: ['The balance couldn’t be read. Check the key, then refresh.', '无法读取余额。请检查密钥后刷新。'],
    frozen: ['{{amount}} held by running jobs', '进行中的任务占用 {{amount}}'],
    refresh: ['Refresh', '刷新'],
    refreshLabel: ['Refresh balance', '刷新余额'],
    title: ['API balance', 'API 余额'],
  },
  codexImages: {
    checkAgain: ['Check again', '重新检查'],
    enable: ['Enable Codex CLI image generation', '启用 Codex CLI 图片生成'],
    managedOptions: [
      'Codex manages the image model and output dimensions. Describe the desired framing in your prompt. Multiple reference images are supported.',
      '图像模型和输出尺寸由 Codex 决定。请在提示词中描述所需的构图。支持多张参考图。',
    ],
    ready: ['Codex image generation is connected', 'Codex 图片生成已连接'],
    unavailable: ['Codex image generation needs attention', 'Codex 图片生成需要处理'],
  },
  openAIImages: {
    chatHint: ['Connect a chat model independently of image generation.', '对话模型与图片生成分别连接。'],
    chatTitle: ['Chat connection', '对话连接'],
  },
  providers: {
    account: ['Account', '账号'],
    apiBalance: ['API balance · {{model}}', 'API 余额 · {{model}}'],
    availableForRequests: ['Available for new requests', '可用于新的请求'],
    baseUrlSettings: ['Base URL settings', '接口地址设置'],
    brivaltoAccount: ['Brivalto account', 'Brivalto 账号'],
    defaultVoiceId: ['Default voice', '默认音色'],
    defaultVoiceIdPlaceholder: ['e.g. zh_female_vv_uranus_bigtts', '例如 zh_female_vv_uranus_bigtts'],
    disabledKept: ['Disabled · Your credentials and models are kept', '已停用 · 凭据和模型会保留'],
    doubaoDistinctKeys: [
      'Speech synthesis and Seed Audio still use the two keys saved earlier. Saving a key here uses it for both.',
      '语音合成和 Seed Audio 仍在使用之前保存的两个密钥。在此保存的密钥将同时用于两者。',
    ],
    edit: ['Edit {{label}}', '编辑{{label}}'],
    editApiKey: ['Edit API key', '编辑 API 密钥'],
    editBaseUrl: ['Edit Base URL', '编辑接口地址'],
    loadingConfiguration: ['Loading configuration', '正在加载配置'],
    notRequired: ['Not required', '不需要'],
    previewAction: ['Generate preview', '生成试听'],
    previewHint: [
      'Generates a short clip with the selected voice and plays it back. Uses your Volcengine quota.',
      '用所选音色生成一小段音频并播放。会消耗你的火山引擎额度。',
    ],
    previewSampleText: [
      'Welcome to the harbor. Tonight the moon feels closer than ever.',
      '欢迎来到港口。今晚的月亮似乎比以往都近。',
    ],
    previewTextLabel: ['Preview text', '试听文本'],
    previewTitle: ['Preview voice', '试听音色'],
    seedPreviewHint: [
      'Generates and plays a 2-second sound. Uses your Volcengine quota.',
      '生成并播放一段 2 秒的声音。会消耗你的火山引擎额度。',
    ],
    seedPreviewPromptLabel: ['Sound prompt', '声音描述'],
    seedPreviewSamplePrompt: [
      'A heavy wooden door creaks open in a quiet stone hall',
      '寂静的石厅里，一扇厚重的木门吱呀打开',
    ],
    seedPreviewTitle: ['Preview Seed Audio', '试听 Seed Audio'],
    signIn: ['Sign-in', '登录'],
    useApiKey: ['Use API key', '改用 API 密钥'],
    useBrowserSignIn: ['Use browser sign-in', '改用浏览器登录'],
    voiceIdInputLabel: ['Speaker ID', '音色 ID'],
    voiceNone: ['No default voice', '不设默认音色'],
    voiceSelectCustom: ['Custom Speaker ID…', '自定义音色 ID…'],
    connect: {
      apiKeyHint: ['Paste a key from your provider dashboard', '粘贴服务商控制台中的密钥'],
      description: [
        'Choose how Brivalto should connect to this provider.',
        '选择 Brivalto 连接此服务商的方式。',
      ],
      oauthHint: ['Sign in with your account in the browser', '在浏览器中登录你的账号'],
      oauthHintAnthropic: [
        'Uses your paid Claude plan · Turn on usage credits in Claude; Anthropic may bill this use to them',
        '使用你的 Claude 付费套餐 · 请在 Claude 中开启用量积分，Anthropic 可能从中扣费',
      ],
      oauthHintOpenAI: [
        'Uses your ChatGPT plan · Language models only; image generation needs an API key',
        '使用你的 ChatGPT 套餐 · 仅限语言模型，图片生成需要 API 密钥',
      ],
      providerApiKey: ['{{name}} API key', '{{name}} API 密钥'],
      signInWith: ['Sign in with {{name}}', '使用 {{name}} 登录'],
      title: ['Connect', '连接'],
    },
    connection: {
      reconnect: ['Reconnect', '重新连接'],
      signInEnded: ['The sign-in has ended. Reconnect to use it again.', '登录已失效。请重新连接。'],
      signedIn: ['Signed in with browser', '已通过浏览器登录'],
      signedInWith: ['Signed in with {{name}}', '已使用 {{name}} 登录'],
      title: ['Connection', '连接'],
    },
    hyper3d: {
      description: ['Free account credits and your API key', '账号免费积分和你的 API 密钥'],
      freeAccount: ['Free account', '免费账号'],
      keyHint: [
        'API key models use your Hyper3D balance. Free account models remain available.',
        '通过 API 密钥使用的模型会消耗你的 Hyper3D 余额。免费账号的模型仍然可用。',
      ],
      keyRequired: ['API key required', '需要 API 密钥'],
      yourKey: ['Your API key', '你的 API 密钥'],
    },
    notice: {
      apiKey: ['API key updated.', 'API 密钥已更新。'],
      baseUrl: ['Base URL saved.', '接口地址已保存。'],
      oauth: ['Browser sign-in connected.', '浏览器登录已连接。'],
    },
    plugin: {
      title: ['Model providers', '模型服务商'],
      unavailable: [
        "This provider couldn't be added. Check the plugin's settings, or update the plugin.",
        '无法添加此服务商。请检查插件的设置，或更新插件。',
      ],
    },
    quota: {
      checking: ['Checking your daily allowance…', '正在查询每日额度…'],
      exhausted: [
        'Your daily quota is used up. More becomes available after the reset.',
        '今日额度已用完，重置后可继续使用。',
      ],
      refresh: ['Refresh quota', '刷新额度'],
      signIn: ['Sign in for free daily credits.', '登录即可获得每日免费积分。'],
      title: ['Daily quota', '每日额度'],
    },
  },
  responsesTransport: {
    hint: [
      'Automatic chooses for you. HTTP / SSE works through most relays and proxies; WebSocket keeps one connection open between requests.',
      '“自动”会替你选择。HTTP / SSE 可通过大多数中转和代理；WebSocket 会在多次请求间保持同一个连接。',
    ],
    label: ['Responses transport settings', 'Responses 传输设置'],
    preferWebSocket: ['Prefer WebSocket', '优先使用 WebSocket'],
    shortHint: ['How answers are streamed from this provider', '此服务商的回答以何种方式传输'],
    title: ['Responses transport', 'Responses 传输方式'],
  },
  settings: { providers: { back: ['Back to Providers', '返回服务商'] } },
})
