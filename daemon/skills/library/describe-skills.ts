import type { InstalledSkill } from '#shared/skills/api.ts'
import { Threads } from '../../core/threads.ts'
import type { DescribeRequest, DescribingWork } from './thread.ts'

const threads = new Threads<DescribingWork>(new URL('thread.ts', import.meta.url))

/** The Skills of these names in a root, without those whose `SKILL.md` can't be read. */
export function describeSkills(request: DescribeRequest): Promise<InstalledSkill[]> {
  return threads.run('describe', request)
}

/** The only kinds of project that each Skill is meant for; `undefined` when it suits all. */
export function skillProjectTypes(folders: string[]): Promise<(string[] | undefined)[]> {
  return threads.run('projectTypes', folders)
}
