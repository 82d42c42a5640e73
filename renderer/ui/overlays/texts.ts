import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  commandMenu: {
    empty: ['Nothing matches “{{query}}”', '没有与“{{query}}”匹配的内容'],
    label: ['Commands', '命令'],
    placeholder: ['Search commands…', '搜索命令…'],
  },
  discoverDialog: {
    next: ['Next', '下一项'],
    previous: ['Previous', '上一项'],
  },
})
