import { isLocalDebugEnabled } from '#shared/core/local-debug.ts'

/** Under `npm run dev` without an account service, where games are published on this computer. Never in a build. */
export const LOCAL_DEBUG_SESSION_ACTIVE =
  import.meta.env.MODE === 'development' &&
  isLocalDebugEnabled(true, import.meta.env.VITE_ACCOUNT_URL, import.meta.env.VITE_ACCOUNT_KEY)
