/*
 * Offers all projects at once or a single one as the place, and sends one install request after
 * another for it. When a name is already taken there, the loop ends and the user is asked, and
 * consent starts the whole list again with replacement on. The caller hears of the target only
 * after a run in which no name was taken.
 */
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { SkillTarget } from '#shared/skills/api.ts'
import { ApiError } from '../../../client/api-error.ts'
import { installMarketSkill } from '../../../client/requests/skills.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { CheckIcon, ChevronDownIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { PopoverMenu, type MenuItem } from '../../../ui/overlays/menu.tsx'
import { useConfirm } from '../../../ui/overlays/use-confirm.tsx'
import '../../../widgets/project-list/texts.ts'
import '../../../widgets/skills/texts.ts'
import '../texts.ts'

interface MarketInstallMenuProps {
  /** Installed one after another. */
  names: readonly string[]
  label: string
  /** Names what would be replaced. */
  title: string
  /** All of them are installed somewhere. They can still go to another place. */
  installed: boolean
  projects: readonly ProjectRecord[]
  onInstalled: (target: SkillTarget) => void
}

/** The entries that are seen at a glance. */
const MENU_WITHOUT_SEARCH = 8

/** Asks for a place, and installs Skills of the market there. */
export function MarketInstallMenu(props: MarketInstallMenuProps) {
  const { names, label, title, installed, projects, onInstalled } = props
  const { run, busy, error } = useAction()
  const [confirm, question] = useConfirm()

  async function install(target: SkillTarget, replace = false) {
    // Set inside the callback and read after it: a taken name ends the run without an error, so it
    // needs its own signal beside done.
    let taken: string | undefined
    const done = await run(async () => {
      for (const name of names) {
        try {
          await installMarketSkill(name, target, replace)
        } catch (failure) {
          // Only a taken name leads to the question. Other failures go on to run, and the names
          // after the failed one aren't tried.
          if (!(failure instanceof ApiError && failure.code === 'skill-taken')) throw failure
          taken = failure.message
          return
        }
      }
    })
    // When done is falsy, onInstalled isn't called and no question follows.
    if (taken === undefined) return done && onInstalled(target)
    const replaceTitle = t('skillDiscover.replaceTitle', { name: title })
    const agreed = await confirm({
      title: replaceTitle,
      description: taken,
      confirmLabel: t('skillAdd.replace'),
    })
    // Starts again at the first name, so Skills installed before the clash are sent once more, now
    // with replace. With a, b, c and b taken, the calls are a, b, then a, b, c.
    if (agreed) await install(target, true)
  }

  const places: MenuItem[] = projects
    .filter(({ type }) => type !== 'plugin')
    .map(({ id, name }) => ({
      label: name,
      onSelect: () => void install({ scope: 'project', project: id }),
    }))
  // The separator counts towards the search limit: seven projects make eight entries and no
  // search, eight make nine and bring it.
  if (places.length > 0) places.unshift('separator')
  return (
    <div className="skill-install">
      <PopoverMenu
        placement="bottom-end"
        search={places.length > MENU_WITHOUT_SEARCH ? t('projects.search') : undefined}
        items={[
          { label: t('skills.everyProject'), onSelect: () => void install({ scope: 'global' }) },
          ...places,
        ]}
        trigger={(trigger) => (
          <Button
            {...trigger}
            variant={installed ? 'secondary' : 'primary'}
            icon={busy ? <Spinner size="sm" /> : installed && <CheckIcon size="sm" />}
            disabled={busy}
          >
            {installed ? t('skillDiscover.installed') : label}
            <ChevronDownIcon size="xs" />
          </Button>
        )}
      />
      {error && <p role="alert">{error}</p>}
      {question}
    </div>
  )
}
