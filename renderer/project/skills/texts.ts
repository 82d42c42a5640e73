import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  projectSkills: {
    title: ['Skills', '技能'],
    busy: ['Skills can change once the agent is done.', 'Agent 完成后才能更改技能。'],
    own: ['Only in this project', '仅此项目'],
    unsuited: ['For other project types', '用于其他类型的项目'],
    none: ['No skills yet', '还没有技能'],
    noneHint: ['Add some to teach this project’s agent.', '添加技能来教会此项目的 Agent。'],
    add: ['Add', '添加'],
    manageAll: ['All skills', '所有技能'],
    viewName: ['View {{name}}', '查看{{name}}'],
  },
})
