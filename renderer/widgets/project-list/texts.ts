import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  projectType: {
    'web-game': ['Web game', '网页游戏'],
    general: ['Game project', '游戏项目'],
    'asset-canvas': ['Asset canvas', '素材画布'],
    'godot-game': ['Godot game', 'Godot 游戏'],
    plugin: ['Plugin', '插件'],
  },
  projectTypeDescription: {
    'web-game': ['Plays in the browser, ready to share', '在浏览器中游玩，随时可以分享'],
    general: ['Any engine, any language', '任意引擎，任意语言'],
    'asset-canvas': ['Art, sound and models on one board', '在一块画布上制作美术、声音和模型'],
    'godot-game': ['Made with the Godot engine', '使用 Godot 引擎制作'],
  },
  projectCard: {
    actions: ['Actions for {{name}}', '{{name}}的操作'],
    openItem: ['Open', '打开'],
    openFolder: ['Open folder', '打开文件夹'],
    export: ['Export', '导出'],
    exporting: ['Exporting…', '正在导出…'],
    exportingName: ['Exporting “{{name}}”…', '正在导出“{{name}}”…'],
    exportedName: ['Exported “{{name}}”', '已导出“{{name}}”'],
    exportedToDownloads: ['Exported “{{name}}” to your downloads', '已将“{{name}}”导出到下载文件夹'],
    duplicatingName: ['Duplicating “{{name}}”…', '正在复制“{{name}}”…'],
    duplicatedName: ['Duplicated “{{name}}”', '已复制“{{name}}”'],
    remove: ['Remove', '移除'],
    removeConfirm: ['Remove', '移除'],
    working: ['Working…', '正在工作…'],
    stopping: ['Stopping…', '正在停止…'],
    editedJustNow: ['Just now', '刚刚'],
    editedMinutes_one: ['{{count}} minute ago', '{{count}} 分钟前'],
    editedMinutes_other: ['{{count}} minutes ago', '{{count}} 分钟前'],
    editedHours_one: ['{{count}} hour ago', '{{count}} 小时前'],
    editedHours_other: ['{{count}} hours ago', '{{count}} 小时前'],
    editedDays_one: ['{{count}} day ago', '{{count}} 天前'],
    editedDays_other: ['{{count}} days ago', '{{count}} 天前'],
    editedOn: ['{{date}}', '{{date}}'],
  },
  projects: {
    loading: ['Loading projects…', '正在加载项目…'],
    search: ['Search projects', '搜索项目'],
    rename: ['Rename project', '重命名项目'],
    selectProject: ['Select {{name}}', '选择{{name}}'],
    removeTitle: ['Remove {{name}}?', '移除{{name}}？'],
    removeKeepsFolder: [
      'Its conversations and file history are deleted for good. Its folder stays at {{path}}.',
      '它的对话和文件历史会被永久删除，文件夹保留在 {{path}}。',
    ],
    removeStaysOnline: [
      'Its published game stays online and can’t be updated any more. To take it down, unpublish it in the community.',
      '已发布的游戏仍会在线，但无法再更新。如需下线，请在社区中取消发布。',
    ],
    removeToTrash: [
      'Its files move to the Trash. Its conversations and file history are deleted for good.',
      '它的文件会移到废纸篓，对话和文件历史会被永久删除。',
    ],
    removeToRecycleBin: [
      'Its files move to the Recycle Bin. Its conversations and file history are deleted for good.',
      '它的文件会移到回收站，对话和文件历史会被永久删除。',
    ],
    removeDeletes: [
      'Its files, conversations and file history are deleted for good.',
      '它的文件、对话和文件历史会被永久删除。',
    ],
  },
})
