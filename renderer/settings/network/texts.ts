/*
 * Registers the English and Chinese wording of the network settings page as a side effect of being
 * imported. It exports nothing, so a component that shows these texts has to import the module,
 * and then looks them up by their dotted path, such as `network.hints.auto`.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// Each leaf is a pair with English first and Chinese second, and a placeholder such as `{{ms}}`
// must be spelled the same in both. `savedPrefix` ends with a space in English because another
// sentence follows it; the Chinese full stop needs none. The label of the automatic mode is under
// `automatic` but its hint is under `auto`, so one key can't be derived from the other.
addTexts({
  settings: {
    network: {
      mode: ['Proxy mode', '代理模式'],
      currentSource: ['Current source', '当前来源'],
      status: ['Connection', '连接'],
    },
  },
  network: {
    loading: ['Loading network settings…', '正在加载网络设置…'],
    proxy: ['Proxy', '代理'],
    modeLabel: ['Proxy mode', '代理模式'],
    automatic: ['Automatic', '自动'],
    manual: ['Manual', '手动'],
    direct: ['Direct', '直连'],
    hints: {
      auto: [
        'Uses the proxy of the environment or the system, if there is one.',
        '如果环境变量或系统设置了代理，则使用该代理。',
      ],
      manual: ['Uses the proxy that you enter below.', '使用你在下方填写的代理。'],
      direct: ['Connects without a proxy.', '不使用代理，直接连接。'],
    },
    source: {
      manual: ['Manual proxy', '手动代理'],
      environment: ['Environment variables', '环境变量'],
      system: ['System proxy', '系统代理'],
      direct: ['Direct connection', '直接连接'],
    },
    detect: ['Detect again', '重新检测'],
    detecting: ['Detecting…', '正在检测…'],
    proxyUrl: ['Proxy address', '代理地址'],
    clashHint: [
      'An HTTP or HTTPS proxy. For Clash, use its HTTP or mixed port.',
      'HTTP 或 HTTPS 代理。使用 Clash 时请填写其 HTTP 端口或混合端口。',
    ],
    bypass: ['Bypass the proxy for', '不使用代理的主机'],
    bypassHint: [
      'Hosts separated by commas. This computer is always reached directly.',
      '多个主机用逗号分隔。这台电脑上的地址始终直接连接。',
    ],
    status: ['State of the network settings', '网络设置状态'],
    unsaved: ['Your changes aren’t saved yet.', '更改尚未保存。'],
    savedPrefix: ['Saved. ', '已保存。'],
    saved: ['Network settings saved.', '网络设置已保存。'],
    restartToApply: ['Restart Brivalto to apply the change.', '重启 Brivalto 后生效。'],
    restartAppToApply: [
      'Quit Brivalto and open it again to apply the change.',
      '退出并重新打开 Brivalto 后生效。',
    ],
    restartServiceToApply: [
      'Restart Brivalto’s service to apply the change.',
      '重启 Brivalto 的后台服务后生效。',
    ],
    restartNow: ['Restart now', '立即重启'],
    restarting: ['Restarting…', '正在重启…'],
    testTarget: ['Reach OpenAI with these settings', '使用当前设置访问 OpenAI'],
    test: ['Test connection', '测试连接'],
    testing: ['Testing…', '正在测试…'],
    reachable: ['Reached in {{ms}} ms.', '连接成功，用时 {{ms}} 毫秒。'],
  },
})
