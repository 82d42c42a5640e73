import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  assetCanvas: {
    failed: ['Failed', '失败'],
    queued: ['Queued', '排队中'],
  },
})
