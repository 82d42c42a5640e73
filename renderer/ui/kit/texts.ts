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
})
