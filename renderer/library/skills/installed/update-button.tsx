/*
 * Offers the pending update of one Skill, both in the list and on the Skill's page.
 */
import { t } from '../../../i18n/translate.ts'
import { RefreshIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { humanizeId } from '../../../widgets/composer/mentions/humanize-id.ts'
import type { SkillsPageState } from '../use-skills-page.ts'
import type { LibrarySkill } from './inventory.ts'
import '../texts.ts'

interface SkillUpdateButtonProps {
  page: SkillsPageState
  skill: LibrarySkill
  /** In a row of the list. */
  small?: boolean
}

/** Nothing while the Skill is up to date. */
export function SkillUpdateButton({ page, skill, small = false }: SkillUpdateButtonProps) {
  // The update found here, not the Skill, is what the page state takes to report progress and to
  // start.
  const update = page.updateOf(skill)
  if (!update) return null
  // The spinner belongs to this update alone, while page.busy disables the button during other
  // work too.
  const isUpdating = page.isUpdating(update)
  // The label names the Skill, because several buttons with the same visible text can stand in the
  // list.
  return (
    <Button
      size={small ? 'sm' : 'md'}
      variant={small ? 'ghost' : 'primary'}
      icon={isUpdating ? <Spinner size="sm" /> : <RefreshIcon size="sm" />}
      aria-label={t('skills.updateName', { name: humanizeId(skill.name) })}
      aria-busy={isUpdating}
      disabled={page.busy}
      onClick={() => void page.update(update)}
    >
      {t('skills.update')}
    </Button>
  )
}
