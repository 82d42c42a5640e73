/*
 * Hands a tree of interface texts to `addTexts` as the module loads: default names for new work,
 * and sentences that explain why a request to the service or a provider failed. Each leaf is a
 * pair, English first and Chinese second, and the nested keys give the path by which a text is
 * found. Nothing is exported, so an import is needed only for its effect, and it must have run
 * before one of these keys is looked up. The module body runs once, however many modules import
 * it.
 */
import { addTexts } from '../i18n/dictionaries.ts'

// The order in a pair decides the language, so swapping the two strings shows Chinese to English
// readers. Names in double braces are filled in at lookup and must be spelled alike in both
// strings: with a `limit` of 80, `textTooLong` reads “Use at most 80 characters.” Renaming one
// means changing its callers too. Similar keys differ in what they can name: `noPermissionIn`
// needs a `folder` and `vendorUnreachable` a `name`, while `noPermission` and `networkUnreachable`
// need nothing. Keys ending in `RetiredRetry` concern a task already started, so they send the
// person to check it with the provider before generating again.
addTexts({
  projectName: {
    assetCanvas: ['Untitled asset canvas', '未命名素材画布'],
    project: ['Untitled project', '未命名项目'],
  },
  api: {
    apiKeyInvalid: [
      'An API key has only English letters, digits and signs. Copy it again from the provider.',
      'API 密钥只能包含英文字母、数字和符号，且不含空格。请从服务商处重新复制。',
    ],
    diskFull: ['The disk is full. Free some space and try again.', '磁盘已满。请释放一些空间后重试。'],
    endpointInvalid: [
      'The address must begin with http:// or https://, and can’t have a password or parameters.',
      '接口地址须以 http:// 或 https:// 开头，且不含密码和参数。',
    ],
    folderPathRelative: ['Enter the folder’s full path.', '请输入文件夹的完整路径。'],
    invalidEntry: [
      'Something in these fields can’t be saved. Check that none is empty or out of range.',
      '有内容无法保存。请检查是否有字段为空或超出范围。',
    ],
    leftOut: [
      'The copy lacks what Brivalto isn’t allowed to read: {{paths}}',
      '副本中缺少 Brivalto 无权读取的内容：{{paths}}',
    ],
    networkUnreachable: [
      'The server can’t be reached. Check your connection. If you need a proxy, set it in Settings → Network.',
      '无法连接到服务器。请检查网络连接；如需代理，请在“设置 → 网络”中配置。',
    ],
    noPermission: [
      'Brivalto isn’t allowed to open or change a file or folder that it needs. Check its permissions, then try again.',
      'Brivalto 无权打开或更改所需的文件或文件夹。请检查其权限后重试。',
    ],
    noPermissionIn: [
      'Brivalto isn’t allowed to open or change what is in {{folder}}. Check the folder’s permissions, then try again.',
      'Brivalto 无权打开或更改 {{folder}} 中的内容。请检查此文件夹的权限后重试。',
    ],
    noTextModel: [
      'No text model is set up for this request. Choose one in Settings.',
      '此请求没有可用的文本模型。请在设置中选择一个。',
    ],
    proxyInvalid: [
      'The proxy’s address must begin with http:// or https://, and can’t have a password, a path or parameters.',
      '代理地址须以 http:// 或 https:// 开头，且不含密码、路径和参数。',
    ],
    requestFailed: [
      'That didn’t work (error {{status}}). Try again.',
      '操作失败（错误 {{status}}）。请重试。',
    ],
    runtimeUnreachable: [
      'Brivalto’s background service did not answer in time. Restart Brivalto and try again.',
      'Brivalto 的后台服务未能及时响应。请重启 Brivalto 后再试。',
    ],
    textTooLong: ['Use at most {{limit}} characters.', '最多可输入 {{limit}} 个字符。'],
    tooLarge: [
      'This is too large. Use a smaller file, or split it into parts.',
      '内容太大。请使用较小的文件，或分成几部分。',
    ],
    tooManyFiles: [
      'Too many files are open on this computer. Close some programs and try again.',
      '这台电脑上打开的文件过多。请关闭一些程序后重试。',
    ],
    vendorUnreachable: [
      '{{name}} can’t be reached. Check your connection. If you need a proxy, set it in Settings → Network.',
      '无法连接 {{name}}。请检查网络连接；如需代理，请在“设置 → 网络”中配置。',
    ],
    serviceUnavailable: [
      'Brivalto’s background service isn’t answering. Try again in a moment, or restart Brivalto.',
      'Brivalto 的后台服务没有响应。请稍后再试，或重启 Brivalto。',
    ],
    serviceUnavailableLong: [
      'Brivalto’s background service isn’t available right now. It may be restarting; try again in a moment.',
      'Brivalto 的后台服务暂时不可用，可能正在重启。请稍后再试。',
    ],
    doubaoRetiredProvider: [
      'Doubao audio now runs through its plugin. Choose a Doubao plugin model; the built-in provider is no longer available.',
      '豆包音频现已通过插件运行。请选择豆包插件模型，内置服务商已不再可用。',
    ],
    doubaoRetiredRetry: [
      'This built-in Doubao audio task cannot be resumed. Check its result and billing in Volcengine before starting a new generation with the plugin.',
      '无法继续此内置豆包音频任务。请先在火山引擎中查看其结果和账单，再用插件重新生成。',
    ],
    elevenlabsRetiredProvider: [
      'ElevenLabs now runs through its plugin. Choose an ElevenLabs plugin model; the built-in provider is no longer available.',
      'ElevenLabs 现已通过插件运行。请选择 ElevenLabs 插件模型，内置服务商已不再可用。',
    ],
    elevenlabsRetiredRetry: [
      'This built-in ElevenLabs task cannot be resumed. Check its result and billing in ElevenLabs before starting a new generation with the plugin.',
      '无法继续此内置 ElevenLabs 任务。请先在 ElevenLabs 中查看其结果和账单，再用插件重新生成。',
    ],
    minimaxRetiredProvider: [
      'MiniMax now runs through its plugin. Choose a MiniMax plugin model; the built-in provider is no longer available.',
      'MiniMax 现已通过插件运行。请选择 MiniMax 插件模型，内置服务商已不再可用。',
    ],
    minimaxRetiredRetry: [
      'This built-in MiniMax task cannot be resumed. Check its status in MiniMax before starting a new generation with the MiniMax plugin.',
      '无法继续此内置 MiniMax 任务。请先在 MiniMax 中查看其状态，再用 MiniMax 插件重新生成。',
    ],
    seedanceRetiredProvider: [
      'Seedream and Seedance now run through their plugin. Choose a Seedream or Seedance plugin model; the built-in provider is no longer available.',
      'Seedream 和 Seedance 现已通过插件运行。请选择 Seedream 或 Seedance 插件模型，内置服务商已不再可用。',
    ],
    seedanceRetiredRetry: [
      'This built-in Seedream or Seedance task cannot be resumed. Check its result and billing in Ark or BytePlus before starting a new generation with the plugin.',
      '无法继续此内置 Seedream 或 Seedance 任务。请先在方舟或 BytePlus 中查看其结果和账单，再用插件重新生成。',
    ],
    model3DRetiredProvider: [
      'This 3D provider now runs through its plugin. Choose a plugin model; the built-in provider is no longer available.',
      '此 3D 服务商现已通过插件运行。请选择插件模型，内置服务商已不再可用。',
    ],
  },
})
