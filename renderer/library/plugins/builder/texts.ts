import { sizeText } from '#shared/core/limit-text.ts'
import { PLUGIN_ICON_MAX_BYTES } from '#shared/plugins/plugin-package.ts'
import { addTexts } from '../../../i18n/dictionaries.ts'

const ICON = sizeText(PLUGIN_ICON_MAX_BYTES)

addTexts({
  plugins: {
    management: ['Where it is on', '启用范围'],
    scopeSomeProjects: ['Only in the projects where you turn it on', '仅在你启用它的项目中'],
  },
  pluginMine: {
    status: {
      working: ['Working…', '正在处理…'],
      idle: ['Not begun', '尚未开始'],
      draft: ['Draft', '草稿'],
    },
    edited: ['edited {{date}}', '编辑于 {{date}}'],
  },
  pluginBuilder: {
    newPlugin: ['New plugin', '新插件'],
    workspaces: ['Plugins in the making', '制作中的插件'],
    opening: ['Opening the Plugin Builder…', '正在打开插件构建器…'],
    loadFailed: ['Your plugin drafts couldn’t be read: {{error}}', '无法读取你的插件草稿：{{error}}'],
    placeholder: ['Describe the plugin that you want', '描述你想要的插件'],
    editPlaceholder: ['Describe what should change in the plugin', '描述要对插件做的修改'],
    keepMaking: ['Continue', '继续制作'],
    deleteWorkspace: ['Delete', '删除'],
    deleteDraft: ['Delete the draft', '删除草稿'],
    deleteTitle: ['Delete “{{title}}”?', '删除“{{title}}”？'],
    deleteDescription: [
      'The draft and its conversations are deleted for good. A version that you installed stays.',
      '草稿和其中的对话会被永久删除。已安装的版本会保留。',
    ],

    status: { working: ['Working…', '正在处理…'] },
    uninstalledChanges: ['changes not installed', '有未安装的更改'],
    install: ['Install', '安装'],
    installed: ['Installed', '已安装'],
    open: ['Open its page', '打开插件页面'],
    refresh: ['Refresh', '刷新'],
    installedErrors_one: [
      'The installed version logged {{count}} error.',
      '已安装的版本记录了 {{count}} 个错误。',
    ],
    installedErrors_other: [
      'The installed version logged {{count}} errors.',
      '已安装的版本记录了 {{count}} 个错误。',
    ],
    writingDraft: ['The plugin appears here once its first draft is ready', '初稿完成后，插件会显示在这里'],
    startTitle: ['What should your plugin do?', '你的插件要做什么？'],
    noDraftHint: [
      'Describe it in the chat, or start from an idea. You can edit the text before you send it.',
      '在对话中描述它，或从一个想法开始。发送前可以修改文字。',
    ],
    updateAsksMoreTitle: ['This update asks for more', '此更新请求了更多权限'],
    updateAsksMoreDescription: [
      'Updating allows this in every project where the plugin is on.',
      '更新后，插件在所有已启用它的项目中都会获得这些权限。',
    ],
    confirmUninstall: [
      'Uninstall {{name}} with its settings and data? The draft stays.',
      '卸载{{name}}及其设置和数据？草稿会保留。',
    ],

    scopeAppWide: [
      'It applies automatically in every project that it suits.',
      '它会在所有适用的项目中自动生效。',
    ],
    scopePerProject: ['You turn it on in the projects that need it.', '你可以在需要它的项目中启用它。'],
    settingsAfterInstall: ['You can fill these in once it is installed.', '安装后即可填写。'],
    tryInProject: ['Try in a project', '在项目中试用'],
    tryPrompt: ['Show me what {{name}} can do.', '展示一下{{name}}能做什么。'],

    thisUpdate: ['This update', '本次更新'],
    sameVersion: [
      'The version number is the same as that of the installed plugin.',
      '版本号与已安装的插件相同。',
    ],
    asksMore_one: ['It asks for {{count}} more permission', '它多请求了 {{count}} 项权限'],
    asksMore_other: ['It asks for {{count}} more permissions', '它多请求了 {{count}} 项权限'],
    asksLess_one: ['It no longer asks for {{count}} permission.', '它不再请求 {{count}} 项权限。'],
    asksLess_other: ['It no longer asks for {{count}} permissions.', '它不再请求 {{count}} 项权限。'],
    changedFiles_one: ['{{count}} changed file', '{{count}} 个文件有变化'],
    changedFiles_other: ['{{count}} changed files', '{{count}} 个文件有变化'],
    fileAdded: ['Added', '新增'],
    fileChanged: ['Changed', '修改'],
    fileRemoved: ['Removed', '删除'],

    checks: ['Checks', '检查'],
    needsChanges: ['Needs changes', '需要修改'],
    servicesNotTested: ['Servers not tested', '服务器未测试'],
    checksPassed: ['Passed', '已通过'],
    packageStructure: ['Package', '插件包'],
    outdated: ['Changed since the last test', '上次测试后有改动'],
    notTested: ['Not tested', '未测试'],
    testServer: ['Test {{name}}', '测试{{name}}'],

    tryCode: ['Try its code', '试运行代码'],
    tryCodeHint: [
      'It runs on the files of “playground”, a folder of this workspace.',
      '代码会在此工作区的“playground”文件夹中运行。',
    ],
    allowRunHint: [
      'The plugin brings code of its own. Before it can run here, allow what it asks for.',
      '此插件带有自己的代码。在此运行前，需要你允许它请求的权限。',
    ],
    allowRun: ['Allow', '允许'],
    runKind: {
      tool: ['Tool', '工具'],
      command: ['Command', '命令'],
      hook: ['Runs automatically', '自动运行'],
    },
    run: ['Run', '运行'],
    runNamed: ['Run {{name}}', '运行 {{name}}'],
    runDescription: [
      'What it changes in the playground can be undone.',
      '它对 playground 文件夹的更改可以撤销。',
    ],
    input: ['Input (JSON)', '输入（JSON）'],
    hookEvent: ['Event (JSON)', '事件（JSON）'],
    inputNotJson: ['This isn’t valid JSON.', '这不是有效的 JSON。'],
    result: ['Result', '结果'],
    runFailed: ['The code failed without a message.', '代码出错，但没有给出信息。'],
    runLog: ['Log', '日志'],
  },
  pluginIconPicker: {
    change: ['Change the icon', '更换图标'],
    title: ['Icon', '图标'],
    source: ['Pictures', '图片'],
    upload: ['Upload', '上传'],
    imageInput: ['Upload an icon', '上传图标'],
    fileHelp: [`A square PNG, WebP or SVG of up to ${ICON}.`, `不超过 ${ICON} 的正方形 PNG、WebP 或 SVG。`],
    invalidFile: [
      `Choose a PNG, WebP or SVG picture of up to ${ICON}.`,
      `请选择不超过 ${ICON} 的 PNG、WebP 或 SVG 图片。`,
    ],
    readFailed: ['The picture couldn’t be read.', '无法读取该图片。'],
    useDefault: ['Use no picture', '不使用图片'],
    save: ['Use this icon', '使用此图标'],
  },
})
