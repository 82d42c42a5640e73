import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  auth: {
    badCode: ['This code is wrong or has expired. Ask for a new one.', '验证码错误或已过期。请重新获取。'],
    badEmail: ['Check the email address.', '请检查邮箱地址。'],
    creator: ['Creator', '创作者'],
    /** The account service's own sentence, which is English. */
    failed: ['{{message}}', '登录失败：{{message}}'],
    expiredSignIn: ['This sign-in has expired. Start again.', '此次登录已过期。请重新开始。'],
    refused: ['The provider didn’t sign you in. Try again.', '服务商没有允许此次登录。请重试。'],
    tooOften: ['That was too often. Wait a minute and try again.', '操作过于频繁。请稍等一分钟再试。'],
    expired: ['You have been signed out. Sign in again.', '登录已失效，请重新登录。'],
    network: [
      'The account service can’t be reached. Check your connection and try again.',
      '无法连接账号服务。请检查网络后重试。',
    ],
  },
  signIn: {
    title: ['Sign in to Brivalto', '登录 Brivalto'],
    description: ['Share your games, and use the free cloud models.', '分享你的游戏，并使用免费的云端模型。'],
    unavailable: ['This version of Brivalto has no account service.', '此版本的 Brivalto 没有账号服务。'],
    close: ['Close', '关闭'],
    with: ['Sign in with {{provider}}', '使用 {{provider}} 登录'],
    continueWith: ['Continue with {{provider}}', '使用 {{provider}} 继续'],
    completeInBrowser: [
      'Finish signing in with {{provider}} in your browser.',
      '请在浏览器中完成 {{provider}} 登录。',
    ],
    or: ['or', '或'],
    email: ['Email', '邮箱'],
    sendCode: ['Send a code', '发送验证码'],
    codeSent: ['We sent a code to {{email}}.', '验证码已发送至 {{email}}。'],
    code: ['Code', '验证码'],
    verifyCode: ['Sign in', '登录'],
    resendIn: ['Send again in {{seconds}} s', '{{seconds}} 秒后可重新发送'],
    resendCode: ['Send again', '重新发送'],
    changeEmail: ['Use another email', '使用其他邮箱'],
  },
})
