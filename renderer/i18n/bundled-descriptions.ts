import { currentLanguage } from './language.ts'

/** By how each begins in its own file, where the Skills are described for agents too. */
const CHINESE: [start: string, description: string][] = [
  [
    'Takes a new game from an idea',
    '把一个新游戏从想法做到可玩：设计、素材、代码和检查。适用于任何引擎、语言和平台。',
  ],
  ['Makes a new browser game from an idea', '把一个网页游戏从想法做成可玩的成品，并试玩检查。'],
  [
    "Designs and builds a browser game's interface",
    '设计并制作网页游戏的界面：状态显示、菜单、对话框、暂停和结算画面，与游戏世界协调，又不碍事。',
  ],
  ['Creates or changes a Brivalto plugin', '创建或修改 Brivalto 插件，检查后交给你安装。'],
  ['Circle a planet, let go', '绕着行星飞行，看准时机松手，抵达下一颗。'],
  ['Every bud wakes its neighbours', '每个花苞都会唤醒相邻的花苞。让整座花园绽放吧。'],
  ['Steer a paper boat', '驾驶纸船顺流而下，避开礁石，穿过灯笼。'],
]

/** In the person's language, where what is described came with the application. */
export function inOwnLanguage<Described extends { description: string }>(described: Described): Described {
  if (currentLanguage !== 'zh-CN') return described
  const own = CHINESE.find(([start]) => described.description.startsWith(start))
  return own ? { ...described, description: own[1] } : described
}
