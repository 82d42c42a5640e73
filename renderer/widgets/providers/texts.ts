import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  providers: {
    recommended: ['Recommended', '推荐'],
    status: { failed: ['Connection failed', '连接失败'] },
  },
})
