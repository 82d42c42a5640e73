import type { InstalledSkill } from '#shared/skills/api.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Checkbox } from '../../ui/kit/choices.tsx'
import { humanizeId } from '../composer/mentions/humanize-id.ts'
import { formatFileSize } from '../media/assets/asset.ts'
import './skill-checklist.css'
import './texts.ts'

interface SkillChecklistProps {
  /** One alone is shown without a choice. */
  skills: readonly InstalledSkill[]
  chosen: readonly string[]
  busy: boolean
  /** What to say of a Skill beside its size. */
  remark?: (skill: InstalledSkill) => string | false
  onChoose: (names: readonly string[]) => void
}

/** Skills to choose from by name. A failure that follows it in the same dialog stays in view. */
export function SkillChecklist({ skills, chosen, busy, remark, onChoose }: SkillChecklistProps) {
  const selected = new Set(chosen)
  const row = (skill: InstalledSkill) => <SkillText skill={skill} remark={remark?.(skill)} />
  if (skills.length === 1) return <div className="skill-checklist">{row(skills[0]!)}</div>
  const toggle = (name: string, on: boolean) =>
    onChoose(on ? [...chosen, name] : chosen.filter((candidate) => candidate !== name))
  return (
    <>
      <div className="skill-checklist-all">
        <span>{t('skillChoice.chosen', { count: chosen.length, all: skills.length })}</span>
        <Button size="sm" disabled={busy} onClick={() => onChoose(skills.map(({ name }) => name))}>
          {t('skillChoice.all')}
        </Button>
        <Button size="sm" disabled={busy} onClick={() => onChoose([])}>
          {t('skillChoice.none')}
        </Button>
      </div>
      <ul className="skill-checklist">
        {skills.map((skill) => (
          <li key={skill.name}>
            <Checkbox
              label={row(skill)}
              checked={selected.has(skill.name)}
              busy={busy}
              onChange={(on) => toggle(skill.name, on)}
            />
          </li>
        ))}
      </ul>
    </>
  )
}

function SkillText({ skill, remark }: { skill: InstalledSkill; remark: string | false | undefined }) {
  const { name, description, size, scripts } = skill
  const details = [formatFileSize(size), scripts && t('skillAdd.hasScripts'), remark]
  return (
    <span className="skill-checklist-text">
      <strong>{humanizeId(name)}</strong>
      <span className="skill-checklist-description">{description || t('skills.noDescription')}</span>
      <small>{details.filter(Boolean).join(' · ')}</small>
    </span>
  )
}
