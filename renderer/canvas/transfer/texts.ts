/*
 * Registers the texts of the import, library and sending dialogs when the module is loaded. It
 * exports nothing; the modules beside it import it for that effect alone, which has to happen
 * before they look up a key. Callers name the texts by group and key, such as
 * `libraryPicker.empty`, so renaming one means changing those strings too.
 */
import { sizeText } from '#shared/core/limit-text.ts'
import { LIBRARY_UPLOAD_MAX_BYTES } from '#shared/media/media-files.ts'
import { addTexts } from '../../i18n/dictionaries.ts'

/**
 * Worked out once on loading and built into the `uploadSize` text, so that message follows the
 * shared limit and needs no value from its caller.
 */
const FILE = sizeText(LIBRARY_UPLOAD_MAX_BYTES)

// Each pair holds the English text, then the Chinese one. Names in double braces are filled in by
// the caller and must match what it passes: `pickedCount` gets `count` and `max`, so 2 and 5 read
// "2 of 5 selected". Keep the same names in both languages, though their order may differ. Keys
// ending in `_one` and `_other` hold the singular and plural wording of one text.
addTexts({
  assetCanvas: {
    documentCreateFailed: ['Couldn’t create the document.', '无法创建文档。'],
    folderFileLimit: [
      'Import folders with at most {{files}} files at a time.',
      '一次导入的文件夹最多包含 {{files}} 个文件。',
    ],
    folderImportFiles: [
      '{{name}} holds {{count}} files ({{size}}).',
      '{{name}} 包含 {{count}} 个文件（{{size}}）。',
    ],
    folderImportHint: [
      'A folder is copied into the project and shown as one node. Separate files each get a node of their own.',
      '文件夹会复制到项目中并显示为一个节点。分别导入时，每个文件各成为一个节点。',
    ],
    folderImportMany: [
      '{{folders}} folders hold {{count}} files ({{size}}).',
      '{{folders}} 个文件夹共包含 {{count}} 个文件（{{size}}）。',
    ],
    folderImportOneFile: ['{{name}} holds one file ({{size}}).', '{{name}} 包含 1 个文件（{{size}}）。'],
    folderImportTitle_one: ['Import this folder?', '导入此文件夹？'],
    folderImportTitle_other: ['Import {{count}} folders?', '导入 {{count}} 个文件夹？'],
    folderSizeLimit: [
      'Import folders of at most {{size}} at a time.',
      '一次导入的文件夹总大小不能超过 {{size}}。',
    ],
    importFilesSeparately: ['Import files separately', '分别导入文件'],
    importFolder_one: ['Import folder', '导入文件夹'],
    importFolder_other: ['Import folders', '导入文件夹'],
    importLimit: ['Import at most {{files}} files at a time.', '一次最多导入 {{files}} 个文件。'],
    referenceSize: ['A reference image can be at most {{size}}.', '参考图不能超过 {{size}}。'],
    referenceTypes: ['Use PNG, JPEG, or WebP reference images.', '请使用 PNG、JPEG 或 WebP 格式的参考图。'],
    tableCreateFailed: ['Couldn’t create the table.', '无法创建表格。'],
    textTooLarge: ['A text file can be at most 1 MB.', '文本文件不能超过 1 MB。'],
    upload: ['Upload', '上传'],
    uploadSize: [`A file can be at most ${FILE}.`, `文件不能超过 ${FILE}。`],
  },
  libraryPicker: {
    closePicker: ['Close library', '关闭素材库'],
    empty: ['This project has no files that fit here yet.', '此项目中还没有可用的文件。'],
    noMatch: ['No files match your search.', '没有符合搜索条件的文件。'],
    pickedCount: ['{{count}} of {{max}} selected', '已选 {{count}} / {{max}}'],
    search: ['Search by name or prompt', '按名称或提示词搜索'],
    thisProject: ['{{name}} (this project)', '{{name}}（当前项目）'],
  },
  sendToProject: {
    added: ['Added to {{name}} as {{path}}', '已添加到 {{name}}：{{path}}'],
    failed: ['Couldn’t add it to {{name}}: {{error}}', '无法添加到 {{name}}：{{error}}'],
    hint: ['The project gets its own copy of the file.', '该项目会得到此文件的一份副本。'],
    noMatch: ['No projects match your search.', '没有符合搜索条件的项目。'],
    none: ['You have no game projects yet.', '你还没有游戏项目。'],
    title: ['Add {{name}} to a project', '将 {{name}} 添加到项目'],
  },
  tableNode: {},
  videoPrompt: {
    imageTypes: [
      'Reference images must be PNG, JPEG or WebP files.',
      '参考图必须是 PNG、JPEG 或 WebP 文件。',
    ],
  },
})
