/*
 * Registers the wording of the add-plugin dialog under `pluginAdd`, in English and Chinese. It
 * exports nothing and works by being loaded, which is why the dialog's modules import it for its
 * effect alone. Those modules then look texts up by key, such as `pluginAdd.title`, so renaming a
 * key here means changing each place that uses it.
 */
import { sizeText } from '#shared/core/limit-text.ts'
import { PLUGIN_ARCHIVE_MAX_BYTES } from '#shared/plugins/plugin-package.ts'
import { addTexts } from '../../../i18n/dictionaries.ts'

/**
 * Made from the same constant that `readPackage` compares the file size with, so that the limit in
 * the message and the limit in the check can't drift apart.
 */
const PACKAGE = sizeText(PLUGIN_ARCHIVE_MAX_BYTES)

// Each entry is a pair, English first and Chinese second, and the order decides which language a
// text belongs to. Names in double braces, such as `{{version}}`, are filled in when the text is
// looked up, so both halves must use the names that the caller passes. The size in `tooLarge` is
// different: it is put in once, when this module loads. Several keys are alternatives of which the
// dialog shows one, such as `addAllows` and `updateAllows`, or the four that say where a plugin
// will be on. A change to one of these should still read correctly beside its siblings.
addTexts({
  pluginAdd: {
    title: ['Add a plugin', '添加插件'],
    description: [
      'You see what it asks for before anything is installed.',
      '安装之前，你会先看到它请求的权限。',
    ],
    reviewTitle: ['Add {{name}} {{version}}?', '添加 {{name}} {{version}}？'],
    updateTitle: ['Update {{name}} to {{version}}?', '将 {{name}} 更新到 {{version}}？'],
    back: ['Back', '返回'],
    continue: ['Continue', '继续'],
    add: ['Add', '添加'],
    update: ['Update', '更新'],
    addAllows: ['Adding allows all that it asks for.', '添加即允许它请求的全部权限。'],
    updateAllows: ['Updating allows all that it asks for.', '更新即允许它请求的全部权限。'],
    reading: ['Reading the plugin…', '正在读取插件…'],
    source: ['Source', '来源'],
    local: ['This computer', '这台电脑'],
    repository: ['Repository address', '仓库地址'],
    repositoryHint: ['A public repository that holds the plugin.', '存放插件的公开仓库。'],
    folder: ['Folder', '文件夹'],
    folderHint: ['The full path of the plugin’s folder.', '插件文件夹的完整路径。'],
    chooseFolder: ['Choose a folder…', '选择文件夹…'],
    noFolder: ['No folder chosen', '未选择文件夹'],
    develop: ['Develop from this folder', '从此文件夹开发'],
    developHint: ['The plugin follows every change that is saved there.', '插件会跟随其中保存的每次修改。'],
    packageFile: ['Or a package file', '或插件包文件'],
    chooseFile: ['Choose a file…', '选择文件…'],
    noFile: ['No file chosen (.tgz)', '未选择文件（.tgz）'],
    tooLarge: [`A package file can be up to ${PACKAGE}.`, `插件包文件不能超过 ${PACKAGE}。`],
    needsAppUpdate: ['This plugin needs a newer Brivalto.', '此插件需要更新版本的 Brivalto。'],
    needsUnreleasedApp: [
      'This plugin needs a version of Brivalto that isn’t out yet.',
      '此插件需要尚未发布的 Brivalto 版本。',
    ],
    needsPluginUpdate: [
      'This plugin was made for an older Brivalto. Its author must update it.',
      '此插件是为旧版 Brivalto 制作的，需要作者更新。',
    ],
    officialPublisher: [
      'The publisher name “brivalto” is reserved for Brivalto’s own plugins.',
      '发布者名称“brivalto”仅供 Brivalto 自己的插件使用。',
    ],
    updateApp: ['Update Brivalto', '更新 Brivalto'],
    plugin: ['Plugin', '插件'],
    from: ['From', '来自'],
    appliesByItself: [
      'It only adds Skills, which apply automatically in every project they suit.',
      '它只添加技能，会在所有适用的项目中自动生效。',
    ],
    turnedOnEverywhere: [
      'It will be on in every project it suits, unless you chose otherwise before.',
      '除非你之前另有选择，它会在所有适用的项目中启用。',
    ],
    turnedOnByFiles: [
      'It will be on in projects that have one of these files, unless you chose otherwise before: {{files}}',
      '除非你之前另有选择，它会在含有以下任一文件的项目中启用：{{files}}',
    ],
    turnedOnByHand: [
      'You turn it on in each project that should use it, unless you chose otherwise before.',
      '除非你之前另有选择，需由你在各项目中启用。',
    ],
    asksAgain: [
      'What is marked as new goes beyond what you allowed so far.',
      '标为“新增”的权限超出了你此前允许的范围。',
    ],
    asksNothingNew: ['It asks for nothing beyond what you allowed so far.', '它没有请求你此前未允许的权限。'],
    settingsAfterAdding: [
      'It has settings, which you can fill in after adding it.',
      '它带有设置项，可在添加后填写。',
    ],
    developsFolder: [
      'Changes saved in the folder take effect without another review. New rights still wait for you.',
      '文件夹中保存的修改会直接生效，不再确认；新增的权限仍需你允许。',
    ],
    alreadyInstalled: ['Version {{version}} is already installed.', '已安装 {{version}} 版。'],
    replacesVersions: [
      'It replaces what is installed: {{versions}}.',
      '它会替换已安装的版本：{{versions}}。',
    ],
    checkedOnly: [
      'It is listed in a market and signed with a key that you trust. That doesn’t mean anyone has read its code.',
      '它已被市场收录，并由你信任的密钥签名。这不代表有人读过它的代码。',
    ],
    unreviewed: [
      'Nobody has checked this plugin’s code for you. Add it only if you trust its author.',
      '没有人替你检查过此插件的代码。请只在信任作者时添加。',
    ],
  },
})
