import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  creator: {
    create: ['Create', '创建'],
  },
  newGame: {
    connectModel: ['Connect a model, and it builds what you describe.', '连接模型后，它会制作你描述的内容。'],
    connectModelAction: ['Connect a model', '连接模型'],
  },
  home: {
    randomIdea: ['Random idea', '随机创意'],
    ideas: {
      general: {
        platformer: [
          'A platformer about a moss-covered robot that plants gardens wherever it lands.',
          '一款平台跳跃游戏：浑身长满苔藓的机器人，落到哪里就在哪里种出花园。',
        ],
        puzzle: [
          'A puzzle game where you fold a paper town so that its people find their way home.',
          '一款解谜游戏：折叠一座纸做的小镇，让居民找到回家的路。',
        ],
      },
      studio: {
        towerDefense: [
          'A tower defence where music boxes keep the night away, each with its own tune.',
          '一款塔防游戏：用八音盒驱散黑夜，每个都有自己的旋律。',
        ],
        cards: [
          'A card game about running a tiny night market, one stall and one guest at a time.',
          '一款卡牌游戏：经营一个小小的夜市，一次一个摊位、一位客人。',
        ],
      },
      web: {
        dungeon: [
          'A one-screen dungeon where every step moves the monsters too, and torches burn down.',
          '一款单屏地牢游戏：你每走一步，怪物也走一步，火把会慢慢烧尽。',
        ],
        merge: [
          'A merging game where teacups become kettles and kettles become cafés.',
          '一款合成游戏：茶杯合成茶壶，茶壶合成咖啡馆。',
        ],
        racing: [
          'A top-down race of paper boats through a garden stream after the rain.',
          '一款俯视角竞速游戏：雨后，纸船在花园的小溪里赛跑。',
        ],
      },
      godot: {
        thirdPerson: [
          'A third-person walk through a flooded library, where a small boat is your only way around.',
          '一款第三人称探索游戏：在被水淹没的图书馆里，靠一只小船四处寻访。',
        ],
        shooter: [
          'A gentle shooter in which you paint grey planets back to life before the sun sets.',
          '一款温和的射击游戏：在日落之前，用颜料让灰色的星球重新焕发生机。',
        ],
        physics: [
          'A physics game about stacking sleeping cats into a tower that must not wake up.',
          '一款物理游戏：把熟睡的猫叠成一座塔，千万别吵醒它们。',
        ],
      },
      assets: {
        knight: [
          'A small knight in patched armour: idle, walk and attack, in 32 × 32 pixels.',
          '一个穿着打补丁盔甲的小骑士：待机、行走和攻击动作，32 × 32 像素。',
        ],
        forest: [
          'A set of forest tiles for four seasons that fit together without seams.',
          '一套四季森林图块，可以无缝拼接。',
        ],
        effects: [
          'Soft magic effects for a card game: sparkle, shield, heal and vanish.',
          '为卡牌游戏制作柔和的魔法特效：闪光、护盾、治疗和消失。',
        ],
      },
    },
  },
})
