/*
 * Holds the wording of the sign-in and developer pages in two languages and picks one for each
 * request. Some keys are looked up by value, such as a room's status or a board's order, so they
 * have to match those values exactly.
 */
import type { Request } from 'express'

const en = {
  language: 'en',
  signInTitle: 'Test sign-in',
  signInNote:
    'Any name signs in, and the same name is the same player. These accounts exist only on this computer.',
  name: 'Name',
  signIn: 'Sign in',
  cancel: 'Cancel',
  closeWindow: 'You can close this window and return to the game.',
  developerTitle: 'Local game data',
  developerNote: 'Kept in memory until Brivalto quits. Reload to see changes.',
  rooms: 'Rooms',
  leaderboards: 'Leaderboards',
  saves: 'Saves',
  nothing: 'None yet.',
  code: 'Code',
  status: 'Status',
  players: 'Players',
  player: 'Player',
  score: 'Score',
  key: 'Key',
  value: 'Value',
  changed: 'Changed',
  guest: 'guest',
  cutOff: 'cut off',
  waiting: 'Waiting',
  playing: 'Playing',
  finished: 'Finished',
  desc: 'highest first',
  asc: 'lowest first',
}

/**
 * The type taken from `en` makes a missing translation a compile error.
 */
const zh: typeof en = {
  language: 'zh-CN',
  signInTitle: '测试登录',
  signInNote: '输入任意名字即可登录，同一个名字就是同一位玩家。这些账号只存在于这台电脑上。',
  name: '名字',
  signIn: '登录',
  cancel: '取消',
  closeWindow: '现在可以关闭此窗口，返回游戏。',
  developerTitle: '本地游戏数据',
  developerNote: '保存在内存中，Brivalto 退出后清空。刷新页面可查看变化。',
  rooms: '房间',
  leaderboards: '排行榜',
  saves: '存档',
  nothing: '暂无。',
  code: '邀请码',
  status: '状态',
  players: '玩家',
  player: '玩家',
  score: '分数',
  key: '键',
  value: '值',
  changed: '修改时间',
  guest: '游客',
  cutOff: '已断线',
  waiting: '等待中',
  playing: '进行中',
  finished: '已结束',
  desc: '从高到低',
  asc: '从低到高',
}

/** In the browser's language. */
export function textsFor(request: Pick<Request, 'acceptsLanguages'>) {
  // `zh-CN` in the header matches 'zh' by its prefix. No match gives false and so English; without
  // a header the first language listed wins, so 'en' has to come first.
  return request.acceptsLanguages('en', 'zh') === 'zh' ? zh : en
}
