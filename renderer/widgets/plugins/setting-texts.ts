import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  pluginControls: {
    test: ['Test', '测试'],
    testing: ['Testing…', '正在测试…'],
    loadingConfiguration: ['Loading…', '正在加载…'],
    saveConfiguration: ['Save settings', '保存设置'],
    chooseOption: ['Choose…', '请选择…'],
    configuredReplace: ['Saved. Type to replace it', '已保存，输入新值即可替换'],
    clearSaved: ['Clear the saved value', '清除已保存的值'],
    willClear: ['Cleared when you save · Undo', '保存时将清除 · 撤销'],
    absolutePath: ['Full path', '完整路径'],
    connectedTools_one: ['Connected · {{count}} tool', '已连接 · {{count}} 个工具'],
    connectedTools_other: ['Connected · {{count}} tools', '已连接 · {{count}} 个工具'],
    authorizationRequired: ['The server asks for a sign-in', '服务器要求登录授权'],
    fillInSettings: ['Fill in and save first: {{fields}}', '请先填写并保存：{{fields}}'],
  },
})
