import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  providers: { recommended: ['Recommended', '推荐'] },
})
