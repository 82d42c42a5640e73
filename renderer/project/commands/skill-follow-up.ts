/*
 * Finds out which project skills are new or differ in size after the agent was asked for one, and
 * shows a toast for each. `rememberSkills` has to run before the prompt is posted and
 * `announceSkills` once the agent is idle; between them they share one snapshot per window.
 */
import { listProjectSkills } from '../../client/requests/skills.ts'
import { t } from '../../i18n/translate.ts'
import { skillRoute } from '../../navigation/hash-routes.ts'
import { humanizeId } from '../../widgets/composer/mentions/humanize-id.ts'
import type { ProjectWindow } from '../window/project-window.ts'
import '../texts.ts'

interface SkillSnapshot {
  conversationId: string
  sizes: Map<string, number>
}

/** The skills that a project had before the agent was asked for one. */
const snapshots = new WeakMap<ProjectWindow, SkillSnapshot>()

export async function rememberSkills(projectWindow: ProjectWindow, conversationId: string) {
  // A second request in the same conversation keeps the older sizes, so the changes of both turns
  // are announced together.
  if (snapshots.get(projectWindow)?.conversationId === conversationId) return
  const sizes = await readSkillSizes(projectWindow).catch(() => new Map<string, number>())
  snapshots.set(projectWindow, { conversationId, sizes })
}

/** Announces the skills that the agent made or changed since it was asked. Call it when the agent is idle. */
export async function announceSkills(projectWindow: ProjectWindow) {
  const snapshot = snapshots.get(projectWindow)
  if (!snapshot || snapshot.conversationId !== projectWindow.conversation.conversation?.id) return
  // Deleted before the wait below, so that a second call during the read finds nothing and can't
  // announce the same skills twice.
  snapshots.delete(projectWindow)
  projectWindow.raisePluginsRevision()
  const sizes = await readSkillSizes(projectWindow).catch(() => new Map<string, number>())
  for (const [name, size] of sizes) {
    // A name without an earlier size counts as saved, and one that went from 120 to 150 as
    // updated. Skills that have disappeared aren't in the loop and get no toast.
    const before = snapshot.sizes.get(name)
    if (before === size) continue
    const key = before === undefined ? 'skillRequest.saved' : 'skillRequest.updated'
    const page = skillRoute({ scope: 'project', name, project: projectWindow.projectId })
    projectWindow.host.toast({
      title: t(key, { name: humanizeId(name) }),
      action: { label: t('skillRequest.view'), onClick: () => void (location.hash = page) },
    })
  }
}

async function readSkillSizes({ projectId }: ProjectWindow) {
  const { project = [] } = await listProjectSkills(projectId)
  return new Map(project.map(({ name, size }) => [name, size]))
}
