import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  ui: {
    contextMenu: ['Context menu', '上下文菜单'],
    loading: ['Loading', '正在加载'],
    noMatchingOptions: ['No matching options', '没有匹配的选项'],
    remove: ['Remove', '移除'],
    search: ['Search', '搜索'],
    selectPlaceholder: ['Select…', '请选择…'],
  },
  errorBoundary: {
    failed: ['{{label}} stopped working', '{{label}}出现故障'],
    hint: ['Your project is safe. Try again, or go back.', '项目内容没有丢失。请重试，或返回。'],
    retry: ['Try again', '重试'],
    back: ['Back', '返回'],
  },
})
