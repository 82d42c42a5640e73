/**
 * Failures that people meet in ordinary use. The interface words them in its own language by their code; the message
 * stays as it was thrown, for agents and logs.
 */
export type KnownErrorCode =
  | 'address_outdated'
  | 'agent_busy'
  | 'agent_busy_building'
  | 'agent_busy_exporting'
  | 'agent_busy_publishing'
  | 'agent_changed_files'
  | 'all_proxy_unsupported'
  | 'animations_apart'
  | 'api_key_invalid'
  | 'api_key_required'
  | 'archive_damaged'
  | 'archive_empty'
  | 'archive_invalid'
  | 'archive_oversized'
  | 'archive_too_large'
  | 'archive_unreadable'
  | 'archive_unsafe'
  | 'authentication_required'
  | 'board_last'
  | 'branch_missing'
  | 'build_failed'
  | 'build_file_invalid'
  | 'build_needs_package'
  | 'build_root_address'
  | 'build_script_missing'
  | 'build_timed_out'
  | 'build_without_page'
  | 'build_without_rooms'
  | 'canvas_changed'
  | 'canvas_full'
  | 'canvas_too_large'
  | 'codex_missing'
  | 'codex_signed_out'
  | 'configuration_missing'
  | 'conversation_has_scheduled'
  | 'endpoint_invalid'
  | 'endpoint_required'
  | 'entry_name_invalid'
  | 'entry_name_taken'
  | 'entry_protected'
  | 'example_unavailable'
  | 'export_running'
  | 'file_changed'
  | 'file_empty'
  | 'file_held'
  | 'folder_in_use'
  | 'folder_not_available'
  | 'folder_not_empty'
  | 'folder_path_relative'
  | 'folder_unusable'
  | 'game_ended'
  | 'game_exited'
  | 'game_not_ready'
  | 'generation_cancelled'
  | 'generation_interrupted'
  | 'generation_running'
  | 'generation_unwatched'
  | 'generations_full'
  | 'github_address_invalid'
  | 'github_busy'
  | 'image_model_missing'
  | 'install_failed'
  | 'install_timed_out'
  | 'market_unreachable'
  | 'message_started'
  | 'model3d_missing'
  | 'model_id_taken'
  | 'model_required'
  | 'model_unavailable'
  | 'model_without_use'
  | 'models_none'
  | 'models_not_listed'
  | 'models_page'
  | 'models_refused'
  | 'models_timed_out'
  | 'models_unreachable'
  | 'name_required'
  | 'no_web_build'
  | 'no_web_project'
  | 'node_changed'
  | 'node_generating'
  | 'order_given_up'
  | 'order_stopped'
  | 'order_unanswered'
  | 'order_unfinished'
  | 'order_waits'
  | 'picture_in_words'
  | 'picture_missing'
  | 'picture_refused'
  | 'plugin_invalid'
  | 'plugin_off'
  | 'plugin_working'
  | 'preview_off'
  | 'project_folder_missing'
  | 'project_location_missing'
  | 'project_too_large'
  | 'provider_disabled'
  | 'provider_name_taken'
  | 'provider_not_connected'
  | 'proxy_invalid'
  | 'publish_answer_invalid'
  | 'publish_cancelled'
  | 'publish_other_account'
  | 'publish_path_reserved'
  | 'publish_refused'
  | 'publish_running'
  | 'publish_too_large'
  | 'publish_unconfirmed'
  | 'publish_unreachable'
  | 'rate_limited'
  | 'reference_missing'
  | 'repository_missing'
  | 'result_incomplete'
  | 'result_unstored'
  | 'rooms_answer_invalid'
  | 'rooms_differ'
  | 'rooms_invalid'
  | 'rooms_not_found'
  | 'rooms_refused'
  | 'rooms_unreachable'
  | 'rooms_without_service'
  | 'script_missing'
  | 'sign_in_expired'
  | 'sign_in_refused'
  | 'skill_oversized'
  | 'skills_linked'
  | 'skills_missing'
  | 'speech_missing'
  | 'step_changed'
  | 'step_unanswered'
  | 'system_proxy_socks'
  | 'system_proxy_unknown'
  | 'table_boolean'
  | 'table_boolean_cell'
  | 'table_cell_length'
  | 'table_columns'
  | 'table_long_number'
  | 'table_long_number_cell'
  | 'table_number'
  | 'table_number_cell'
  | 'table_open_quote'
  | 'table_paste'
  | 'table_rows'
  | 'table_size'
  | 'table_text_after_quote'
  | 'task_unfetched'
  | 'text_interrupted'
  | 'title_required'
  | 'type_plugin_off'
  | 'vendor_key_refused'
  | 'vendor_not_connected'
  | 'vendor_unreachable'
  | 'video_model_missing'
  | 'workspace_busy'
  | 'workspace_stale'

/** What the interface needs to word a failure. The code can also be another one, which it doesn't know. */
export interface KnownError {
  code: string
  values?: Record<string, string | number>
}

const UNREACHABLE = new Set([
  'EAI_AGAIN',
  'ECONNREFUSED',
  'ECONNRESET',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENOTFOUND',
  'ETIMEDOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_SOCKET',
])

const FETCH_FAILED = /fetch failed|\bterminated$/

/** Gives an error its code, and what its sentence names. */
export function withCode<E extends Error>(code: KnownErrorCode, error: E, values?: KnownError['values']): E {
  return Object.assign(error, { code, ...(values && { values }) })
}

/** The code of an error's sentence. An error that only repeats the sentence of its cause has that one's code. */
export function knownError(error: unknown): KnownError | undefined {
  const message = error instanceof Error ? error.message : ''
  for (let at = error; at instanceof Error; at = at.cause) {
    const { code, values } = at as Partial<KnownError>
    // A full disk is the reason whatever the sentence says. What the system says of a file is no sentence for a person.
    const isSystemText = at.message !== '' && message.includes(at.message)
    const isFileText = 'path' in at && isSystemText
    // `fetch` keeps the reason in its cause, and ends a broken answer with "terminated".
    if (UNREACHABLE.has(String(code)) && (isSystemText || FETCH_FAILED.test(message)))
      return { code: 'network_unreachable' }
    if (typeof code === 'string' && (isDiskFull(code) || isFileText || message === at.message))
      return { code, ...(values && { values }), ...(isFileText && folderOf(at)) }
  }
  return undefined
}

export function isDiskFull(code: unknown): boolean {
  return code === 'ENOSPC' || code === 'EDQUOT'
}

/** The folder that the system refused, or that of the file, which is often a temporary one. */
function folderOf({ path, syscall }: Error & { path?: unknown; syscall?: unknown }) {
  if (typeof path !== 'string') return undefined
  const folder = syscall === 'scandir' ? path : /^(.+)[\\/]/.exec(path)?.[1]
  return folder && { values: { folder } }
}
