import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  settings: {
    account: {
      loading: ['Loading account', '正在加载账号'],
      signedOut: ['Not signed in', '未登录'],
      signedOutHint: [
        'Sign in to publish games and use Brivalto Cloud.',
        '登录后即可发布游戏并使用 Brivalto Cloud。',
      ],
      signedInWith: ['Signed in as {{email}}', '已登录：{{email}}'],
      signedInAs: ['Signed in', '已登录'],
      changeName: ['Change name', '更改名称'],
      signInMethods: ['Sign-in methods', '登录方式'],
      signInMethodsHint: [
        'Link GitHub or Google to this account on the web.',
        '在网页上将 GitHub 或 Google 关联到此账号。',
      ],
      manage: ['Manage', '管理'],
      name: ['Name', '名称'],
      nameHint: ['Shown on your games and in games you sign in to.', '显示在你的游戏以及你登录的游戏中。'],
      nameLong: ['Use {{max}} characters or fewer.', '最多 {{max}} 个字符。'],
      nameCharacters: ['Remove the hidden or control characters.', '请删除隐藏字符或控制字符。'],
      nameReserved: ['That name is kept for Brivalto.', '该名称为 Brivalto 保留。'],
      nameRateLimited: [
        'You can change your name {{times}} times a day. Try again tomorrow.',
        '每天最多可更改名称 {{times}} 次，请明天再试。',
      ],
    },
    billing: {
      title: ['Brivalto Cloud', 'Brivalto Cloud'],
      description: [
        'Your plan, usage and payment, managed on the web.',
        '在网页上管理你的套餐、用量和付款。',
      ],
      open: ['Open billing dashboard', '打开账单页面'],
    },
  },
})
