import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  canvasSettings: {
    /** Stands in brackets at the end of an exported project's file name, and is taken off when it is imported. */
    projectFileSuffix: ['project', '项目'],
  },
})
