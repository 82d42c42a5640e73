import { t } from '../../i18n/translate.ts'
import { classes } from '../../ui/kit/classes.ts'
import './texts.ts'
import './work.css'

interface ActivityTextProps {
  text: string
  /** Animates a shimmer over the text. */
  active?: boolean
  className?: string
  title?: string
  role?: 'status'
}

export function ActivityText({ text, active = true, className, title, role }: ActivityTextProps) {
  return (
    <span className={classes('activity-text', className)} title={title} role={role}>
      {text}
      {active && <span aria-hidden>{text}</span>}
    </span>
  )
}

export function ThinkingIndicator() {
  return (
    <p className="work-line">
      <ActivityText text={t('timeline.thinking')} />
    </p>
  )
}

export function SteerWaitingIndicator() {
  return (
    <p className="work-line">
      <ActivityText text={t('timeline.waitingToSteer')} role="status" />
    </p>
  )
}
