import type { UpdateFailure } from '#shared/desktop/update-state.ts'
import { currentLanguage } from '../../i18n/language.ts'

/** The updater words its failures in English. */
export function updateErrorText({ code, phase, title, message }: UpdateFailure) {
  if (currentLanguage === 'en') return { title, message }
  const isCheck = code === 'network' && phase === 'check'
  const [titleText, messageText] = CHINESE[code]
  return { title: isCheck ? '无法检查更新' : titleText, message: messageText }
}

const CHINESE: Record<UpdateFailure['code'], [title: string, message: string]> = {
  location: [
    '请将 Brivalto 移到“应用程序”后再更新',
    'macOS 正从只读副本运行 Brivalto，更新无法替换它。请退出 Brivalto，在访达中将它拖入“应用程序”，从那里打开后再次更新。',
  ],
  save: ['有内容未能保存', '更新尚未开始。请返回项目，解决保存问题后重试。'],
  shutdown: ['后台服务没有停止', 'Brivalto 无法安全关闭，因此更新尚未开始。请等当前任务完成后重试。'],
  verification: ['无法验证下载的更新', '更新文件可能不完整或被改动过。请重新下载，当前版本没有变化。'],
  storage: ['磁盘空间不足', '请在系统盘上释放一些空间，然后重试。你的项目和对话没有变化。'],
  permission: [
    '无法更改更新文件',
    '请关闭其他 Brivalto 窗口后重试。如果仍然失败，可能是安全软件或管理员权限阻止了安装。',
  ],
  network: ['更新下载中断', '请检查网络或代理设置后重试。当前版本仍可使用。'],
  installer: ['无法启动更新安装程序', '已下载的更新仍然保留。请关闭其他 Brivalto 窗口后重试。'],
  unknown: ['更新未能完成', '当前版本的 Brivalto 仍可使用。请重试；如果问题持续，请复制详细信息。'],
}
