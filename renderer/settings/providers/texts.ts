/*
 * Registers the texts of the provider settings when it is imported, which is why other modules
 * import it without taking anything from it. The nesting gives the key: baseUrl under providers is
 * read as providers.baseUrl.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// Each pair is English first, then Chinese, and the order must be kept. A placeholder such as
// {{name}} has to be spelled the same in both, because the code that fills it in passes one name
// for the two languages.
addTexts({
  providers: {
    apiKey: ['API key', 'API 密钥'],
    authInterrupted: ['Connection to the authentication flow was interrupted.', '与登录流程的连接已中断。'],
    baseUrl: ['Base URL', '接口地址'],
    baseUrlHint: [
      'The OpenAI-compatible API address or relay URL. Configure a Clash network proxy in Settings → Network.',
      '兼容 OpenAI 的接口地址或中转地址。Clash 等网络代理请在“设置 → 网络”中配置。',
    ],
    finishInBrowser: [
      'Finish signing in in your browser, then come back here.',
      '请在浏览器中完成登录，然后回到这里。',
    ],
    keyPlaceholder: ['Paste your {{name}} API key', '粘贴你的 {{name}} API 密钥'],
    newApiKey: ['New API key', '新的 API 密钥'],
    openBrowser: ['Open browser', '打开浏览器'],
    openBrowserAgain: ['Open browser again', '再次打开浏览器'],
    preparing: ['Preparing configuration', '正在准备配置'],
    redirectHint: [
      'Browser didn’t return here? Paste the address it ended on.',
      '浏览器没有回到这里？请粘贴它最后停留的地址。',
    ],
    replaceKeyPlaceholder: ['Paste a new key to replace the current one', '粘贴新密钥以替换当前密钥'],
    saveKey: ['Save key', '保存密钥'],
    waitingSignIn: ['Waiting for sign-in', '正在等待登录'],
    auth: {
      complete: ['Complete authentication in your browser.', '请在浏览器中完成验证。'],
      deviceCode: ['Enter the code in your browser.', '请在浏览器中输入此代码。'],
      starting: ['Starting authentication…', '正在开始验证…'],
    },
    connect: {
      enterApiKey: ['Enter {{name}} API key', '输入 {{name}} API 密钥'],
    },
  },
})
