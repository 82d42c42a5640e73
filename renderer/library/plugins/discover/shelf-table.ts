/*
 * Defines the shelves on which plugins are sorted, and the search words that find them. A plugin
 * reaches a shelf by its role and a section by what the section holds. The order of the table is
 * the order on the page, and it also decides which shelf wins where a plugin may appear only once.
 */
import type { PluginRole, ProviderKind } from '#shared/plugins/plugin-roles.ts'

export interface ShelfSection {
  /**
   * Shares one set of names with the shelf ids, as either can be the current choice. It is also
   * the last part of the key of the section's label.
   */
  id: string
  /** A search for one of these finds the whole section. */
  words: string[]
  /**
   * What a plugin must have to be in the section. `uncategorized` matches nothing by itself;
   * plugins that fit nowhere else are put there.
   */
  holds: { gateway: true } | { kind: ProviderKind } | { category: string } | { uncategorized: true }
}

export interface Shelf {
  id: string
  /**
   * Several shelves share the role "tools", and only their sections tell them apart.
   */
  role: PluginRole
  words: string[]
  sections: ShelfSection[]
}

/**
 * Dropping empty parts matters for sections without words: an empty string is part of every query
 * and would make the section match each search.
 */
const list = (words: string) => words.split(' ').filter(Boolean)
const section = (id: string, holds: ShelfSection['holds'], words = '') => ({ id, holds, words: list(words) })

/**
 * Words must be in lower case, because the query is. A shelf without sections takes every plugin
 * of its role; one with sections takes only those that a section holds. The ids "more" and "other"
 * are also named in the code that places leftover plugins.
 */
export const PLUGIN_SHELVES: Shelf[] = [
  { id: 'engine', role: 'engines', words: list('引擎 平台 小游戏 engine platform minigame'), sections: [] },
  { id: 'agent', role: 'agents', words: list('智能体 编程 agent coding cli'), sections: [] },
  {
    id: 'models',
    role: 'models',
    words: list('模型 大模型 model ai'),
    sections: [
      section('models-gateway', { gateway: true }, '网关 聚合 多家 gateway aggregator router'),
      section('models-language', { kind: 'language' }, '语言 对话 llm chat text'),
      section('models-image', { kind: 'image' }, '生图 图片 图像 绘画 image'),
      section('models-video', { kind: 'video' }, '视频 video'),
      section(
        'models-audio',
        { kind: 'audio' },
        '声音 音频 配音 语音 音效 音乐 tts voice speech sound audio music sfx',
      ),
      section('models-3d', { kind: '3d' }, '3d 建模 mesh glb'),
    ],
  },
  {
    id: 'create',
    role: 'tools',
    words: list('创作 素材 资源 create asset'),
    sections: [
      section('create-art', { category: 'art' }, '美术 像素 贴图 精灵 立绘 pixel art sprite texture drawing'),
      section('create-3d', { category: '3d' }, '3d 建模 网格 mesh'),
      section('create-audio', { category: 'audio' }, '声音 音频 音效 音乐 sound audio music'),
      section('create-video', { category: 'video' }, '视频 过场 video cutscene clip'),
      section('create-design', { category: 'design' }, '关卡 玩法 地图 策划 level map tilemap gameplay'),
      section(
        'create-story',
        { category: 'story' },
        '剧情 文本 对话 翻译 story dialogue narrative translation',
      ),
      section('create-templates', { category: 'templates' }, '模板 预设 template preset starter'),
    ],
  },
  {
    id: 'ship',
    role: 'tools',
    words: list('上线'),
    sections: [
      section('ship-testing', { category: 'testing' }, '测试 调试 test debug qa'),
      section('ship-publishing', { category: 'publishing' }, '发布 上架 导出 publish release export'),
      section(
        'ship-online',
        { category: 'online' },
        '联机 排行 存档 运营 广告 multiplayer online leaderboard analytics',
      ),
    ],
  },
  {
    id: 'connect',
    role: 'tools',
    words: [],
    sections: [
      section('connect-workflow', { category: 'workflow' }, '工作流 流程 workflow'),
      section(
        'connect-integration',
        { category: 'integration' },
        '连接 集成 消息 机器人 integration connect bot message',
      ),
    ],
  },
  {
    id: 'more',
    role: 'tools',
    words: [],
    sections: [
      section('more-theme', { category: 'theme' }, '外观 主题 配色 theme appearance'),
      section('more-learning', { category: 'learning' }, '教学 教程 课程 learning tutorial course'),
      section('other', { uncategorized: true }),
    ],
  },
]
