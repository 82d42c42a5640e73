/*
 * Registers the wording of the custom provider dialog, with the English text first and the Chinese
 * second in each pair. It exports nothing: modules import it for the side effect and then read the
 * texts through `t` with dotted keys such as `customProvider.errors.modelId`. Names in double
 * braces are filled from the values passed to `t`, so both languages need the same placeholders.
 */
import { addTexts } from '../../../i18n/dictionaries.ts'

// Keys ending in `_one` and `_other` hold the singular and plural of one text. The 200 in
// `errors.modelId` is written out and must follow `MAX_MODEL_ID` in model-rows.ts. The tests there
// match parts of the English errors, such as "without spaces" and "token limits", so rewording
// those breaks them. The groups `models`, `onboarding` and `providers` aren't this dialog's alone:
// `models.search`, which the model list shows, is registered elsewhere.
addTexts({
  customProvider: {
    addHint: [
      'A service compatible with the OpenAI, Anthropic, or Google APIs.',
      '兼容 OpenAI、Anthropic 或 Google 接口的服务。',
    ],
    addModels_one: ['Add {{count}} model', '添加 {{count}} 个模型'],
    addModels_other: ['Add {{count}} models', '添加 {{count}} 个模型'],
    authentication: ['Authentication', '验证方式'],
    availableModels: ['Available models', '可用模型'],
    baseUrlHint: [
      'Use the API endpoint, including /v1 when your service requires it.',
      '填写接口地址；如果服务需要，请包含 /v1。',
    ],
    connecting: ['Connecting…', '正在连接…'],
    defaultProtocol: ['Default language protocol', '默认语言模型协议'],
    enterModels: ['Enter models yourself', '自行输入模型'],
    fetchedFirst: [
      'Listed the first {{count}} models. Enter other IDs below.',
      '已列出前 {{count}} 个模型。其他模型请在下方输入 ID。',
    ],
    keepKeyPlaceholder: ['Leave blank to keep the current key', '留空则保留当前密钥'],
    keyPlaceholder: ['Paste your API key', '粘贴你的 API 密钥'],
    loadPresets: ['Load presets', '加载预设'],
    modelIdPlaceholder: ['Model ID from your provider', '服务商提供的模型 ID'],
    modelsListed_one: [
      'The service lists {{count}} model. Choose the ones to use.',
      '该服务列出了 {{count}} 个模型。请选择要使用的模型。',
    ],
    modelsListed_other: [
      'The service lists {{count}} models. Choose the ones to use.',
      '该服务列出了 {{count}} 个模型。请选择要使用的模型。',
    ],
    namePlaceholder: ['My provider', '我的服务商'],
    needsUse: ['Needs a use', '需要设置用途'],
    needsUseHint: [
      'This doesn’t look like a chat model. Set its use on the provider’s page.',
      '这看起来不是对话模型。请在服务商页面设置它的用途。',
    ],
    noApiKey: ['No API key', '无需 API 密钥'],
    chooseOne: ['Choose at least one model for your games.', '请至少选择一个用来制作游戏的模型。'],
    noSearchMatch: ['No models match your search.', '没有匹配的模型。'],
    nothingListed: [
      'The service didn’t list any models. Enter the IDs to use.',
      '该服务没有列出模型。请输入要使用的模型 ID。',
    ],
    presetsListed_one: [
      '{{count}} official preset. Choose the ones to use.',
      '{{count}} 个官方预设。请选择要使用的预设。',
    ],
    presetsListed_other: [
      '{{count}} official presets. Choose the ones to use.',
      '{{count}} 个官方预设。请选择要使用的预设。',
    ],
    typeUnlisted: ['Not listed? Enter a model ID', '没有列出？请输入模型 ID'],
    errors: {
      chooseUse: ['Choose a use for {{name}} before enabling it.', '启用 {{name}} 前请先选择用途。'],
      enableLevel: [
        'Enable at least one reasoning level for {{name}}.',
        '请为 {{name}} 至少启用一个思考级别。',
      ],
      levelParameter: [
        'Enter a parameter for each enabled reasoning level in {{name}}.',
        '请为 {{name}} 中每个已启用的思考级别填写参数。',
      ],
      modelId: [
        'Enter a model ID without spaces (up to 200 characters).',
        '请输入不含空格的模型 ID（最多 200 个字符）。',
      ],
      tokenLimits: [
        'Check the token limits for {{name}}. Output tokens must not exceed the context window.',
        '请检查 {{name}} 的 Token 上限。输出 Token 数不能超过上下文窗口。',
      ],
    },
    chooseModels: ['Choose models for {{name}}', '为 {{name}} 选择模型'],
    connect: ['Connect {{name}}', '连接 {{name}}'],
    edit: ['Edit provider', '编辑服务商'],
  },
  models: {
    displayName: ['Display name', '显示名称'],
    modelId: ['Model ID', '模型 ID'],
  },
  onboarding: { customProvider: ['Custom provider', '自定义服务商'] },
  providers: {
    action: { connect: ['Connect', '连接'] },
    add: ['Add provider', '添加服务商'],
  },
})
