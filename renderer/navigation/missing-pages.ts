import { createContext, use } from 'react'
import type { PageName } from './hash-routes.ts'

/** Pages that this version doesn't have yet. */
export const MissingPagesContext = createContext<readonly PageName[]>([])

/** Lets links hide themselves when their page doesn't exist. */
export function useIsPageOffered(): (page: PageName) => boolean {
  const missing = use(MissingPagesContext)
  return (page) => !missing.includes(page)
}
