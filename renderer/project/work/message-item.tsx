import { memo, type ReactNode } from 'react'
import { findAgentModel } from '#shared/agent/agent-models.ts'
import type {
  AgentMessageItem,
  ContextCompactionItem,
  ModelChangeItem,
  PromptImage,
  ThreadItem,
  UserInputRequestItem,
} from '#shared/agent/turns.ts'
import { agentErrorInline } from '../../i18n/agent-error.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { ChatIcon, CodeIcon, GalleryIcon, SaveIcon } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { MarkdownContent } from '../../ui/markdown/markdown-content.tsx'
import { ImageGallery } from '../../widgets/media/images/image-gallery.tsx'
import { useModelCatalog } from '../../widgets/models/use-model-catalog.ts'
import { approvalOutcomeText } from '../cards/approval-texts.ts'
import { useTimelineScope } from '../timeline/timeline-context.ts'
import { useTextOnlyModel } from '../timeline/unseen-images.tsx'
import { ActivityText } from './activity-text.tsx'
import { LazyDetails } from './lazy-details.tsx'
import { RetryRow } from './retry-row.tsx'
import './texts.ts'
import '../cards/texts.ts'

interface MessageItemProps {
  item: ThreadItem
  /** What an `imageRead` item opens to. */
  images?: PromptImage[]
  /** The error shows elsewhere. */
  hideError?: boolean
  /** The agent is still writing it. */
  streaming?: boolean
}

/** One item that isn't a tool call. */
export const MessageItem = memo(function MessageItem({
  item,
  images,
  hideError = false,
  streaming = false,
}: MessageItemProps) {
  switch (item.type) {
    case 'agentMessage':
      return <AgentMessage item={item} hideError={hideError} streaming={streaming} />
    case 'userInputRequest':
      return <QuestionOutcome item={item} />
    case 'modelChange':
      return <ModelChange item={item} />
    case 'imageRead':
      return <ImageRead count={item.count} images={images} />
    case 'approvalRequest': {
      const text = approvalOutcomeText(item)
      const allowed = item.status === 'completed' && item.decision !== 'deny'
      return (
        <p className={classes('work-line', !allowed && 'is-muted')} title={text}>
          <CodeIcon size={13} />
          <span className="work-label">{text}</span>
        </p>
      )
    }
    case 'contextCompaction':
      return <Compaction item={item} />
    case 'proposedPlan':
      return (
        <section className="proposed-plan" aria-label={t('proposedPlan.label')}>
          <span className="proposed-plan-kind">{t('proposedPlan.label')}</span>
          <TimelineMarkdown text={item.markdown} />
        </section>
      )
    default:
      return null
  }
})

/** A stored conversation knows only the model's id. */
function ModelChange({ item: { model, name } }: { item: ModelChangeItem }) {
  const { models, hiddenModels = [] } = useModelCatalog({ enabled: name === undefined, agentRuntimes: true })
  const shown = name ?? findAgentModel([...models, ...hiddenModels], model)?.name ?? model.id
  return <p className="timeline-event">{t('timeline.switchedTo', { model: shown })}</p>
}

function AgentMessage({
  item: { text, status, error, isCut },
  hideError,
  streaming,
}: {
  item: AgentMessageItem
  hideError: boolean
  streaming: boolean
}) {
  if (hideError && !text.trim()) return null
  const ending = !text && (status === 'cancelled' || status === 'interrupted')
  const hasBlock = text !== '' || ending
  return (
    <>
      {hasBlock && (
        <div
          className={classes('assistant-message', `is-${status}`, streaming && 'is-streaming')}
          data-status={status}
        >
          {text ? (
            <TimelineMarkdown text={text} />
          ) : (
            <p className="work-note">
              {t(status === 'cancelled' ? 'timeline.stopped' : 'timeline.interrupted')}
            </p>
          )}
        </div>
      )}
      {isCut && <p className="work-note">{t('timeline.cut')}</p>}
      {error && !hideError && <RetryRow error={error} />}
    </>
  )
}

function TimelineMarkdown({ text }: { text: string }) {
  const { links, workspaceRevision } = useTimelineScope()
  return <MarkdownContent text={text} {...links} imageRevision={workspaceRevision} />
}

function QuestionOutcome({ item }: { item: UserInputRequestItem }) {
  const { status, autoAnswered, questions, answers = [] } = item
  const outcome = autoAnswered ? 'answeredAutomatically' : status === 'completed' ? 'answered' : 'notAnswered'
  return (
    <LazyDetails
      className={status === 'completed' ? undefined : 'is-muted'}
      summary={<Line icon={<ChatIcon size={13} />} text={t(`questionnaire.${outcome}`)} />}
    >
      {() => (
        <dl className="question-outcome">
          {questions.map(({ id, prompt }) => (
            <div key={id}>
              <dt>{prompt}</dt>
              <dd>{answers.find(({ questionId }) => questionId === id)?.label}</dd>
            </div>
          ))}
        </dl>
      )}
    </LazyDetails>
  )
}

function ImageRead({ count, images }: { count: number; images?: PromptImage[] }) {
  if (useTextOnlyModel()) return null // which stands beside the images

  const text = count === 1 ? t('timeline.viewedImage') : t('timeline.viewedImages', { count })
  const line = <Line icon={<GalleryIcon size={13} />} text={text} />
  if (!images?.length) return <p className="work-line">{line}</p>
  const alt = (index: number) => images[index]!.name ?? t('timeline.viewedImageName', { number: index + 1 })
  return <LazyDetails summary={line}>{() => <ImageGallery images={images} alt={alt} />}</LazyDetails>
}

const COMPACTION_TEXTS = {
  inProgress: 'running',
  completed: 'completed',
  cancelled: 'cancelled',
  failed: 'failed',
}

function Compaction({ item }: { item: ContextCompactionItem }) {
  const { status, summary, error, tokensBefore, estimatedTokensAfter } = item
  const text =
    agentErrorInline(error?.code) ?? error?.message ?? t(`timeline.compaction.${COMPACTION_TEXTS[status]}`)
  const icon = <SaveIcon size={13} />
  if (status !== 'completed' || !summary) {
    return (
      <p className={classes('work-line', status === 'failed' && 'is-error')}>
        {icon}
        <ActivityText className="work-label" text={text} title={text} active={status === 'inProgress'} />
      </p>
    )
  }
  const number = (value: number) => value.toLocaleString(currentLanguage)
  return (
    <LazyDetails summary={<Line icon={icon} text={text} />}>
      {() => (
        <>
          {tokensBefore !== undefined && (
            <p className="work-note">
              {estimatedTokensAfter === undefined
                ? t('timeline.compactedFrom', { before: number(tokensBefore) })
                : t('timeline.compactedFromTo', {
                    before: number(tokensBefore),
                    after: number(estimatedTokensAfter),
                  })}
            </p>
          )}
          <TimelineMarkdown text={summary} />
        </>
      )}
    </LazyDetails>
  )
}

function Line({ icon, text }: { icon: ReactNode; text: string }) {
  return (
    <>
      {icon}
      <span className="work-label" title={text}>
        {text}
      </span>
    </>
  )
}
