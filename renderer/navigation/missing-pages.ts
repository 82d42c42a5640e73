import { createContext, use } from 'react'
import type { PageName } from './hash-routes.ts'

/** Pages that this version doesn't have yet. */
export const MissingPagesContext = createContext<readonly PageName[]>([])

/** Nothing shall lead to a page that isn't there. */
export function useIsPageOffered(): (page: PageName) => boolean {
  const missing = use(MissingPagesContext)
  return (page) => !missing.includes(page)
}
