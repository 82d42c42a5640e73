/*
 * Registers the English and Chinese wording of the projects page when the module is loaded. It
 * exports nothing, so modules that look up these keys import it for its side effect. The keys form
 * a tree that `t` addresses with dots, as in `projects.selectAll`. Some of them are picked at run
 * time from conditions in the selection bar, so a renamed key has to be followed there as well.
 */
import { sizeText } from '#shared/core/limit-text.ts'
import { PROJECT_ARCHIVE_MAX_BYTES } from '#shared/projects/project-archive.ts'
import { addTexts } from '../../i18n/dictionaries.ts'

/**
 * Worked out once, when the module loads, and built into both languages of the size message. It
 * comes from the same constant that the import checks against, so the limit in the message and the
 * limit applied cannot drift apart.
 */
const ARCHIVE = sizeText(PROJECT_ARCHIVE_MAX_BYTES)

// Each entry is a pair whose order matters: English first, Chinese second. Parts in double braces
// are filled in at lookup, so their names must match what the caller passes: `count`, `name`,
// `names`, or `done` and `total`. Callers leave out the endings `_one` and `_other`, and `count`
// decides between them: 1 gives “Removed 1 project” and 3 gives “Removed 3 projects”. The Chinese
// halves of such a pair are identical, but both entries are needed for the English. Texts that
// list names have no such forms.
addTexts({
  projects: {
    title: ['Projects', '项目'],
    allTypes: ['All types', '全部类型'],
    sort: ['Sort by', '排序方式'],
    recentlyUpdated: ['Recently changed', '最近修改'],
    layout: ['Layout', '布局'],
    grid: ['Grid', '网格'],
    list: ['List', '列表'],
    type: ['Type', '类型'],
    updated: ['Changed', '修改时间'],
    new: ['New project', '新建项目'],
    newItem: ['New project…', '新建项目…'],
    importFolder: ['Open a folder…', '打开文件夹…'],
    importArchive: ['Import a ZIP file…', '导入 ZIP 文件…'],
    importHint: ['A project that was exported', '曾经导出的项目'],
    importing: ['Importing…', '正在导入…'],
    importingFile: ['Importing “{{name}}”…', '正在导入“{{name}}”…'],
    importedFile: ['Imported “{{name}}”', '已导入“{{name}}”'],
    importDropHint: [
      'Drop one folder or ZIP file to open it as a project',
      '拖放一个文件夹或 ZIP 文件，作为项目打开',
    ],
    importDropOne: ['Drop one folder or one ZIP file.', '请拖放一个文件夹或一个 ZIP 文件。'],
    importTooLarge: [`A ZIP file can be up to ${ARCHIVE}.`, `ZIP 文件不能超过 ${ARCHIVE}。`],
    dropFolderInApp: ['Folders can be dropped in the desktop app.', '只能在桌面应用中拖放文件夹。'],
    chooseFolderInstead: [
      'This window can’t tell where a dropped folder is. Choose the folder instead.',
      '此窗口无法获知拖入文件夹的位置，请改为选择该文件夹。',
    ],
    none: ['No projects yet', '还没有项目'],
    noMatch: ['No project matches', '没有匹配的项目'],
    clearFilters: ['Clear filters', '清除筛选'],

    selectionActions: ['Selected projects', '已选项目'],
    selectedCount_one: ['{{count}} selected', '已选 {{count}} 个'],
    selectedCount_other: ['{{count}} selected', '已选 {{count}} 个'],
    selectAll_one: ['Select all ({{count}})', '全选（{{count}}）'],
    selectAll_other: ['Select all ({{count}})', '全选（{{count}}）'],
    clearSelection: ['Clear selection', '取消选择'],
    exportSelected: ['Export', '导出'],
    removeSelected: ['Remove', '移除'],
    exportingProgress: ['Exporting {{done}} of {{total}}', '正在导出 {{done}}/{{total}}'],
    removingProgress: ['Removing {{done}} of {{total}}', '正在移除 {{done}}/{{total}}'],
    exportedMany_one: ['Exported {{count}} project', '已导出 {{count}} 个项目'],
    exportedMany_other: ['Exported {{count}} projects', '已导出 {{count}} 个项目'],
    exportedToDownloads_one: [
      'Exported {{count}} project to your downloads',
      '已将 {{count}} 个项目导出到下载文件夹',
    ],
    exportedToDownloads_other: [
      'Exported {{count}} projects to your downloads',
      '已将 {{count}} 个项目导出到下载文件夹',
    ],
    exportFailed: ['Couldn’t export {{names}}', '无法导出{{names}}'],
    removedMany_one: ['Removed {{count}} project', '已移除 {{count}} 个项目'],
    removedMany_other: ['Removed {{count}} projects', '已移除 {{count}} 个项目'],
    removeFailed: ['Couldn’t remove {{names}}', '无法移除{{names}}'],
    removeManyTitle_one: ['Remove {{count}} project?', '移除 {{count}} 个项目？'],
    removeManyTitle_other: ['Remove {{count}} projects?', '移除 {{count}} 个项目？'],
    removeManyToTrash_one: [
      'The files of {{count}} project move to the Trash.',
      '{{count}} 个项目的文件会移到废纸篓。',
    ],
    removeManyToTrash_other: [
      'The files of {{count}} projects move to the Trash.',
      '{{count}} 个项目的文件会移到废纸篓。',
    ],
    removeManyToRecycleBin_one: [
      'The files of {{count}} project move to the Recycle Bin.',
      '{{count}} 个项目的文件会移到回收站。',
    ],
    removeManyToRecycleBin_other: [
      'The files of {{count}} projects move to the Recycle Bin.',
      '{{count}} 个项目的文件会移到回收站。',
    ],
    removeManyDeletes_one: [
      'The files of {{count}} project are deleted for good.',
      '{{count}} 个项目的文件会被永久删除。',
    ],
    removeManyDeletes_other: [
      'The files of {{count}} projects are deleted for good.',
      '{{count}} 个项目的文件会被永久删除。',
    ],
    removeManyKeepsFolders_one: [
      'The folder of {{count}} project stays.',
      '{{count}} 个项目的文件夹会保留。',
    ],
    removeManyKeepsFolders_other: [
      'The folders of {{count}} projects stay.',
      '{{count}} 个项目的文件夹会保留。',
    ],
    removeManyStayOnline: [
      'Published games stay online and can’t be updated any more.',
      '已发布的游戏仍会在线，但无法再更新。',
    ],
    removeManyHistory: [
      'All their conversations and file history are deleted for good.',
      '它们的对话和文件历史都会被永久删除。',
    ],
  },
  creator: { projectType: ['Type of project', '项目类型'] },
})
