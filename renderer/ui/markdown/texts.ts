/*
 * Registers the texts of links, pictures, tasks and file previews as a side effect of being
 * imported, which is why a component that draws them imports it for that alone. Each text is a
 * pair, English first and Chinese second, and is looked up by group and key, as in
 * `t('markdown.openFile')`. A placeholder such as `{{host}}` must be spelled alike in both.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  markdown: {
    cannotOpenLink: ['This link can’t be opened: {{href}}', '无法打开此链接：{{href}}'],
    code: ['Code', '代码'],
    copyEmail: ['Copy email address', '复制邮箱地址'],
    copyFullPath: ['Copy full path', '复制完整路径'],
    copyLink: ['Copy link', '复制链接'],
    copyLinkText: ['Copy link text', '复制链接文字'],
    fileLinkHint: ['Click to open, right-click for more', '点击打开，右键查看更多'],
    fileUnavailable: ['This file does not exist or can’t be read.', '此文件不存在或无法读取。'],
    imageFailed: [
      'The picture from {{host}} didn’t load. Try again',
      '来自 {{host}} 的图片加载失败，点击重试',
    ],
    loadImage: ['Load picture from {{host}}', '加载来自 {{host}} 的图片'],
    openFile: ['Open', '打开'],
    openInBrowserPanel: ['Open in the browser panel', '在浏览器面板中打开'],
    openInDefaultApp: ['Open with default app', '用默认应用打开'],
    openInMailApp: ['Open in mail app', '在邮件应用中打开'],
    openInSystemBrowser: ['Open in system browser', '在系统浏览器中打开'],
    table: ['Table', '表格'],
    taskDone: ['Done', '已完成'],
    taskOpen: ['To do', '待办'],
  },
  workspace: {
    copyPath: ['Copy path', '复制路径'],
    loadingPreview: ['Loading preview', '正在加载预览'],
    showInFolder: ['Show in folder', '在文件夹中显示'],
  },
})
