import { t } from '../../i18n/translate.ts'
import '../documents/texts.ts'
import './texts.ts'

/** In the person's language; the agent gets them in English. */
export const untitledNodes = () => ({
  document: t('canvasDocs.untitled'),
  table: t('assetCanvas.node.table'),
  asset: t('assetCanvas.node.asset'),
  file: t('assetCanvas.node.file'),
  text: t('assetCanvas.node.text'),
  audio: t('assetCanvas.node.audio'),
  image: t('assetCanvas.node.image'),
  video: t('assetCanvas.node.video'),
  'model-3d': t('assetCanvas.node.model'),
  'animate-3d': t('assetCanvas.node.animation'),
})
