/*
 * Registers the English and Chinese wording for opening, copying and saving images as soon as it
 * is imported.
 */
import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  imageViewer: {
    copied: ['Image copied', '图片已复制'],
    copy: ['Copy image', '复制图片'],
    copyFailed: ['Could not copy the image', '无法复制图片'],
    open: ['Open {{name}}', '打开 {{name}}'],
    save: ['Save image…', '保存图片…'],
    saveFailed: ['Could not save the image', '无法保存图片'],
  },
})
