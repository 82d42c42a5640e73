import type { ProjectRecord } from '#shared/projects/project-record.ts'

type Project = Pick<ProjectRecord, 'startupDirectory' | 'startupScript' | 'preview'>

/** Asks the agent to mend what keeps the game from running. */
export function previewFixPrompt(
  { startupDirectory, startupScript, preview }: Project,
  error: string,
): string {
  return [
    "Please diagnose and fix this project's preview error. Preserve the configured runtime and package manager, and verify the result.",
    '',
    `Startup directory: ${startupDirectory || '.'}`,
    `Command: ${preview.command || startupScript || 'dev'}`,
    '',
    error,
    '',
    'Recent output:',
    preview.logs || '(none)',
  ].join('\n')
}

const IMPORTED_FILE = /from\s["']([^"']+\.(?:jsx?|tsx?|css|vue|svelte))["']/
const FILE_WITH_LINE = /^(.*\.(?:jsx?|tsx?|css|vue|svelte|html)):\d+/m

/** The workspace-relative path of the file that an error names. */
export function logSourceReference(
  { workspacePath }: Pick<ProjectRecord, 'workspacePath'>,
  text: string,
): string | undefined {
  const named = IMPORTED_FILE.exec(text)?.[1] ?? FILE_WITH_LINE.exec(text)?.[1]
  if (named === undefined) return undefined
  // A page's error names the address that its script was loaded from.
  const path = named
    .replace(/^.*https?:\/\/[^/]+\//, '')
    .trim()
    .replaceAll('\\', '/')
  const workspace = `${workspacePath.replaceAll('\\', '/')}/`
  const relative = path.startsWith(workspace) ? path.slice(workspace.length) : path.replace(/^\.\//, '')
  const isOutside = /^(?:\/|[a-z]:)/i.test(relative) || relative.split('/').includes('..')
  return isOutside ? undefined : relative
}
