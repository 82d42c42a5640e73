import type { Ignore } from 'ignore'
import { Threads } from '../../core/threads.ts'
import { CheckpointFileTooLargeError } from '../checkpoint-objects/object-file.ts'
import { readBlobLimited } from '../checkpoint-objects/read.ts'
import { ObjectVerifier } from '../checkpoint-objects/verifier.ts'
import { GitignoreRules, gitignoreRules, MAX_GITIGNORE_BYTES } from './coverage.ts'
import { limiter } from './limiter.ts'
import { StatCaches } from './stat-cache.ts'
import type { StoreThreads } from './thread.ts'

const FILE_CONCURRENCY = 16
const KEPT_RULES = 1_024
const KEPT_WORKSPACES = 8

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
    rulesOf: keepTracked(threads),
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

/**
 * The rules at a workspace's root. They stay the same object while git tracks the same files and the game has the same
 * build folders of its own, and for a whole turn: a file that the agent only adds to git was there before.
 */
function keepTracked(threads: StoreThreads) {
  const kept = new Map<string, { stamp: string; paths: string[]; own: string[]; rules: GitignoreRules }>()
  return async (workspace: string, beginsTurn: boolean): Promise<GitignoreRules> => {
    const known = kept.get(workspace)
    if (known && !beginsTurn) return known.rules
    const [{ stamp, paths = known!.paths }, own] = await Promise.all([
      threads.run('readGitIndex', { workspace, known: known?.stamp }),
      threads.run('readOwnBuildFolders', workspace),
    ])
    const isSame = known && sameNames(known.paths, paths) && sameNames(known.own, own)
    const rules = isSame ? known.rules : GitignoreRules.besides(paths, own)
    kept.delete(workspace)
    kept.set(workspace, { stamp, paths, own, rules })
    if (kept.size > KEPT_WORKSPACES) kept.delete(kept.keys().next().value!)
    return rules
  }
}

function sameNames(one: string[], other: string[]) {
  return one === other || one.join('\n') === other.join('\n')
}

async function readRules(store: string, oid: string): Promise<Ignore | undefined> {
  try {
    return gitignoreRules(await readBlobLimited(store, oid, MAX_GITIGNORE_BYTES))
  } catch (error) {
    if (error instanceof CheckpointFileTooLargeError) return undefined
    throw error
  }
}
