import type { Ignore } from 'ignore'
import { Threads } from '../../core/threads.ts'
import { CheckpointFileTooLargeError } from '../checkpoint-objects/object-file.ts'
import { readBlobLimited } from '../checkpoint-objects/read.ts'
import { ObjectVerifier } from '../checkpoint-objects/verifier.ts'
import { gitignoreRules, MAX_GITIGNORE_BYTES } from './coverage.ts'
import { limiter } from './limiter.ts'
import { StatCaches } from './stat-cache.ts'
import type { StoreThreads } from './thread.ts'

const FILE_CONCURRENCY = 16
const KEPT_RULES = 1_024

/** What the operations of all projects' stores share. */
export type StoreTools = ReturnType<typeof createStoreTools>

export function createStoreTools() {
  const threads: StoreThreads = new Threads(new URL('thread.ts', import.meta.url), {
    requestsEach: 8,
    kept: 1,
  })
  return {
    /** Every file-system step of every operation takes a slot of this one. */
    limit: limiter(FILE_CONCURRENCY),
    objects: new ObjectVerifier(),
    statCaches: new StatCaches(threads),
    threads,
    storedRules: keepRules(),
  }
}

/** Reads the rules of a stored `.gitignore`. They are kept by content, which is the same in every store. */
function keepRules() {
  const kept = new Map<string, Ignore | undefined>()
  return async (store: string, oid: string): Promise<Ignore | undefined> => {
    if (kept.has(oid)) return kept.get(oid)
    const rules = await readRules(store, oid)
    if (kept.size === KEPT_RULES) kept.delete(kept.keys().next().value!)
    kept.set(oid, rules)
    return rules
  }
}

async function readRules(store: string, oid: string): Promise<Ignore | undefined> {
  try {
    return gitignoreRules(await readBlobLimited(store, oid, MAX_GITIGNORE_BYTES))
  } catch (error) {
    if (error instanceof CheckpointFileTooLargeError) return undefined
    throw error
  }
}
