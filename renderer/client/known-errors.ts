import { isDiskFull, type KnownError, type KnownErrorCode } from '#shared/core/known-errors.ts'
import { ownEntry } from '#shared/core/record.ts'
import { currentLanguage } from '../i18n/language.ts'
import { fillText, t } from '../i18n/translate.ts'
import './texts.ts'

/**
 * A failure's words in the person's language. English keeps the service's own sentence; what follows it in `message`,
 * such as a program's output, always stays.
 */
export function knownErrorText({ code, values }: Partial<KnownError> = {}, message: string): string {
  if (isDiskFull(code)) return t('api.diskFull')
  const system = code === undefined ? undefined : ownEntry(SYSTEM_ERRORS, code)
  if (system) return t(`api.${system}`, values)
  const chinese = code === undefined ? undefined : ownEntry<string>(CHINESE, code)
  if (!chinese || currentLanguage !== 'zh-CN') return message
  return message.replace(/^.*/, () => fillText(chinese, values))
}

/** Codes of Node and of the check of a request's body, whose own sentences are no help to a person. */
const SYSTEM_ERRORS: Record<string, string> = {
  EACCES: 'noPermission',
  EMFILE: 'tooManyFiles',
  ENFILE: 'tooManyFiles',
  EPERM: 'noPermission',
  EROFS: 'noPermission',
  network_unreachable: 'networkUnreachable',
  text_too_long: 'textTooLong',
}

const CHINESE: Record<KnownErrorCode, string> = {
  agent_busy: '请等 Agent 完成后再试。',
  agent_busy_building: '请等 Agent 完成后再构建。',
  agent_busy_exporting: '请等 Agent 完成后再导出。',
  agent_busy_publishing: '请等 Agent 完成后再发布。',
  agent_changed_files: '期间 Agent 修改了项目文件。请等 Agent 完成后重试。',
  api_key_required: '请输入 API 密钥。',
  archive_empty: '此 ZIP 文件是空的。',
  archive_invalid: '此文件不是有效的 ZIP 文件。',
  archive_too_large: '此项目文件太大，无法导入。',
  archive_unreadable: '无法读取此项目文件。',
  authentication_required: '请先登录。',
  build_failed: '游戏构建失败（{{exit}}）。',
  build_file_invalid: '{{name}} 的内容无效：它必须是一个 JSON 对象。',
  build_root_address:
    '页面从网址根目录加载“{{path}}”，但发布后的游戏位于子目录中，会显示空白。请让 Agent 改用相对地址。',
  build_script_missing: 'package.json 中缺少 build 脚本，可以让 Agent 添加。',
  build_timed_out: '构建超时。请让 Agent 改为只构建一次，不要监视文件。',
  build_without_page: '构建已完成，但 dist、build 和 out 文件夹中都没有 index.html。',
  build_without_rooms: '构建结果缺少联机配置。请让 Agent 把 public/manifest.json 复制到构建结果中。',
  conversation_has_scheduled: '这个对话还有定时消息。请先移除它，或等它发送后再归档。',
  endpoint_invalid: '接口地址须以 http:// 或 https:// 开头，且不含密码和参数。',
  endpoint_required: '请输入接口地址。',
  entry_name_invalid: '此名称不能用于文件或文件夹。请换一个名称。',
  entry_name_taken: '已有同名的文件或文件夹。',
  entry_protected: '此文件或文件夹由项目使用，不能在这里更改。',
  export_running: '正在导出网页版。请等它完成后再试。',
  file_changed: '打包期间 {{path}} 发生了变化。请停止游戏或正在写入此文件的程序，然后重试。',
  file_held: '无法更改“{{name}}”。请在其他程序中关闭它，并确认它没有写保护，然后重试。',
  folder_in_use: '此文件夹已属于项目“{{name}}”。',
  folder_not_available: '找不到所选的文件夹。',
  game_ended: '游戏在运行时退出了（{{exit}}）。',
  game_exited: '游戏一启动就退出了（{{exit}}）。',
  game_not_ready: '游戏在 {{seconds}} 秒内没有响应。',
  image_model_missing: '没有可用的图像模型。请连接服务商，并在“服务商”或项目设置中选择默认模型。',
  install_failed: '无法安装依赖（{{exit}}）。',
  install_timed_out: '安装依赖超时。请检查网络连接后重试。',
  model3d_missing: '没有可用的 3D 模型。请连接服务商，并在“服务商”或项目设置中选择默认模型。',
  model_id_taken: '已有使用此 ID 的模型。',
  models_not_listed: '该接口没有返回模型列表。请手动添加模型 ID。',
  models_refused: '获取模型失败（HTTP {{status}}）。请检查接口地址和 API 密钥，或手动添加模型。',
  models_timed_out: '获取模型超时。请重试，或手动添加模型。',
  models_unreachable: '无法连接该接口。请检查接口地址，或手动添加模型。',
  no_web_build: '项目中还没有可以导出或发布的网页游戏。',
  no_web_project: '这里还没有可以运行的游戏。让 Agent 做一个吧。',
  node_changed: '节点的设置刚刚更改过。请重新生成。',
  order_waits:
    '之前的订单已保留，但暂时无法继续。请先解决下面的问题，然后重新生成：不会再次付费。如要重新下单，请更改任一设置。',
  plugin_working: '“{{title}}”正在运行。请停止它，或等它完成后再试。',
  project_folder_missing: '找不到项目的文件夹。请检查它所在的磁盘是否已连接。',
  project_location_missing: '找不到存放项目的文件夹 {{location}}。请在“设置”→“通用”中选择其他位置。',
  project_too_large: '此项目太大，无法导出。',
  provider_disabled: '此服务商已停用。',
  provider_name_taken: '已有同名的自定义服务商。请换一个名称。',
  proxy_invalid: '代理地址须以 http:// 或 https:// 开头，且不含密码、路径和参数。',
  publish_answer_invalid: '发布服务的回应无效。请检查网络后重试。',
  publish_cancelled: '已取消发布。',
  publish_path_reserved: '游戏不能包含保留路径 {{path}}。请重命名此文件。',
  publish_refused: '发布服务返回了错误（HTTP {{status}}）。请稍后重试。',
  publish_running: '此项目正在发布。',
  publish_too_large: '游戏打包后超过 {{limit}}。请删除或压缩最大的文件。',
  publish_unconfirmed: '游戏已上传，但发布服务没有确认。游戏可能已经上线，请再次发布以确认。',
  publish_unreachable: '无法连接发布服务。请检查网络后重试。',
  result_unstored: '磁盘已满，生成结果暂时无法保存。请释放一些空间，然后重新生成：不会再次付费。',
  rooms_answer_invalid: '游戏服务的回应无效。请稍后重试。',
  rooms_differ: '游戏源文件和构建结果中的联机配置不一致。请让 Agent 重新设置联机后再构建。',
  rooms_invalid: '游戏的联机配置无效。请让 Agent 重新设置联机。',
  rooms_not_found: '无法确认游戏的联机房间：{{reason}}',
  rooms_refused: '游戏服务拒绝了此游戏的联机房间：{{reason}}',
  rooms_unreachable: '无法连接游戏服务来设置联机房间。请检查网络后重试。',
  rooms_without_service: '此版本的 Brivalto 没有连接游戏服务，无法发布联机游戏。',
  sign_in_expired: '此次登录已过期。请重新登录。',
  sign_in_refused: '服务商没有接受此次登录。请重试；如果需要粘贴代码，请粘贴完整的代码。',
  table_boolean: '此列只接受 true 或 false。',
  table_cell_length: '单元格最多容纳 {{cellLength}} 个字符。',
  table_columns: '表格最多支持 {{columns}} 列。',
  table_number: '此列只接受数字。',
  table_open_quote: '带引号的单元格缺少结束引号。',
  table_paste: '粘贴内容超出表格上限（{{rows}} 行、{{columns}} 列）。',
  table_rows: '表格最多支持 {{rows}} 行。',
  table_size: '表格过大。',
  table_text_after_quote: '带引号的单元格后面有多余的文本。',
  title_required: '请输入标题。',
  type_plugin_off: '此游戏需要插件“{{name}}”，但它在此项目中还不可用。请查看项目的插件。',
  video_model_missing: '没有可用的视频模型。请连接服务商，并在“服务商”或项目设置中选择默认模型。',
  workspace_busy: '正在保存或恢复项目文件。请稍后再试。',
  workspace_stale: '项目文件已恢复到之前的状态。请重新加载后再保存。',
}
