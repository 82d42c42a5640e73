import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  skills: {
    everyProject: ['Every project', '所有项目'],
    noDescription: ['No description, so no agent gets it', '缺少描述，Agent 不会获得此技能'],
    addFromGitHub: ['Add from GitHub…', '从 GitHub 添加…'],
    addFromComputer: ['Add from this computer…', '从这台电脑添加…'],
  },
  skillChoice: {
    chosen: ['{{count}} of {{all}} chosen', '已选择 {{count}} / {{all}} 个'],
    all: ['All', '全部'],
    none: ['None', '全不选'],
  },
  skillAdd: {
    title: ['Add skills', '添加技能'],
    description: ['You choose which ones before anything is installed.', '安装之前，你可以选择要添加哪些。'],
    reviewTitle_one: ['Add this skill?', '添加此技能？'],
    reviewTitle_other: ['{{count}} skills found', '找到 {{count}} 个技能'],
    chooseFew: [
      'Choose the ones you need. With every message, agents read what each added skill is for.',
      '请选择需要的技能。每次对话时，Agent 都会读取每个已添加技能的说明。',
    ],
    source: ['Source', '来源'],
    local: ['This computer', '这台电脑'],
    address: ['Repository address', '仓库地址'],
    addressHint: [
      'A public repository, or a branch or folder of one.',
      '公开仓库的地址，也可以是其中的分支或文件夹。',
    ],
    folder: ['Folder', '文件夹'],
    folderHint: ['The full path of a folder that holds skills.', '存放技能的文件夹的完整路径。'],
    chooseFolder: ['Choose a folder…', '选择文件夹…'],
    noFolder: ['No folder chosen', '未选择文件夹'],
    zip: ['Or a ZIP file', '或 ZIP 文件'],
    chooseZip: ['Choose a file…', '选择文件…'],
    noZip: ['No file chosen (.zip)', '未选择文件（.zip）'],
    where: ['Use in', '用于'],
    toEveryProject: ['For every project', '用于所有项目'],
    toProject: ['For the project “{{project}}”', '用于项目“{{project}}”'],
    hasScripts: ['brings scripts that agents may run', '带有 Agent 可以运行的脚本'],
    replaces: ['replaces the installed one', '将替换已安装的同名技能'],
    back: ['Back', '返回'],
    continue: ['Continue', '继续'],
    install_one: ['Add', '添加'],
    install_other: ['Add {{count}} skills', '添加 {{count}} 个技能'],
    replace: ['Replace', '替换'],
  },
})
