import { createContext, use, type ReactNode } from 'react'

/** What the links and images of a document can do. */
export interface MarkdownOptions {
  /** The project from which images load and in which file links open. */
  projectId?: string
  /** The absolute folder of its workspace. */
  workspacePath?: string
  /** The document's own folder in the workspace, empty for its root: what relative links begin at. */
  baseDir?: string
  /** Without it no link is a file link. */
  onOpenWorkspaceFile?: (path: string) => void
  onOpenInBrowser?: (url: string) => void
  renderImage?: (source: string, alt: string) => ReactNode
  /** Changes with the workspace's files, so that images load again. */
  imageRevision?: number | string
}

export const MarkdownContext = createContext<MarkdownOptions>({})

export function useMarkdownOptions() {
  return use(MarkdownContext)
}
