/*
 * Builds the opened part of a tool row: what went in, what came out, and a closing note on
 * truncation or failure. ToolDetails first makes sure that the result is there, fetching the
 * turn's items if it was left out, and WholeDetails then picks a layout by tool. The layouts share
 * Block, which vanishes when it has no content, and Ending, which adds the notes. They can
 * therefore pass on values that may be missing without checking them first.
 */
import type { ReactNode } from 'react'
import type { PromptImage } from '#shared/agent/turns.ts'
import { getTurnItems } from '../../client/requests/conversations.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { ImageGallery } from '../../widgets/media/images/image-gallery.tsx'
import { DiffHunks } from '../changes/diff-hunks.tsx'
import { useTimelineScope } from '../timeline/timeline-context.ts'
import type { ToolCall } from '../timeline/turn-display.ts'
import { argumentPath, argumentQuery, argumentText } from './tool-arguments.ts'
import './tool-texts.ts'
import '../changes/texts.ts'

/** What a tool was given and what it gave back. */
export function ToolDetails({ item }: { item: ToolCall }) {
  // The choice is between two components rather than a condition around a hook, so the read in
  // OmittedDetails happens just for calls that need it.
  return item.isResultOmitted ? <OmittedDetails item={item} /> : <WholeDetails item={item} />
}

function OmittedDetails({ item: { id, turnId } }: { item: ToolCall }) {
  const { projectId, conversationId } = useTimelineScope()
  // The read is keyed by the turn and not by the call, since the request returns the items of a
  // whole turn. The projectId and conversationId are part of the key because they are part of the
  // request.
  const { data, error } = useRead(['turn-items', projectId, conversationId, turnId], () =>
    getTurnItems(projectId, conversationId, turnId),
  )
  // The type guard is a promise to the compiler: it compares ids and doesn't check that the item
  // is a tool call. This holds because the id was taken from one.
  const item = data?.find((whole): whole is ToolCall => whole.id === id)
  if (error) return <p className="tool-detail-error">{error}</p>
  // Draws nothing until the data arrives, or if the turn has no item with this id. It goes
  // straight to WholeDetails, because ToolDetails would start over if the fetched item were marked
  // as omitted, too.
  return item && <WholeDetails item={item} />
}

function WholeDetails({ item }: { item: ToolCall }) {
  const { tool, output } = item
  // Has to come before the switch: an MCP server may name a tool "read" or "bash", and its
  // arguments and output needn't have the shape that those layouts expect.
  if (item.type === 'mcpToolCall') return <GeneralDetails item={item} />
  switch (tool) {
    case 'web_search':
      return <WebSearchDetails item={item} />
    case 'bash':
      return (
        <>
          <Block label={t('timeline.detail.shell')}>
            <pre>{`$ ${argumentText(item, 'command') ?? t('timeline.detail.command')}`}</pre>
          </Block>
          {output && <pre>{output}</pre>}
          <Ending item={item} truncated="outputTruncated" failed="commandFailed" />
        </>
      )
    // These four share a layout, and Target sorts out which of their arguments to show. Images
    // come first and stand outside the result block, so they show even when there is no text
    // output.
    case 'read':
    case 'grep':
    case 'find':
    case 'ls':
      return (
        <>
          <ToolResultImages images={item.images} />
          <Target item={item} />
          <Block label={t('timeline.detail.result')}>{output && <pre>{output}</pre>}</Block>
          <Ending item={item} truncated="resultTruncated" failed="operationFailed" />
        </>
      )
    // The diff appears for completed calls alone. A diff without hunks gets a sentence instead of
    // an empty block, and a shortened one says so below its hunks.
    case 'edit':
    case 'write':
      return (
        <>
          <Block label={t('timeline.detail.file')}>
            <code>{argumentPath(item) ?? t('timeline.detail.unknownFile')}</code>
          </Block>
          {item.status === 'completed' && item.fileDiff && (
            <Block label={t('timeline.detail.diff')}>
              {item.fileDiff.hunks.length > 0 ? (
                <DiffHunks hunks={item.fileDiff.hunks} />
              ) : (
                <p>{t('checkpoints.sameLines')}</p>
              )}
              {item.fileDiff.truncated && <p>{t('timeline.detail.diffTruncated')}</p>}
            </Block>
          )}
          <Block label={t('timeline.detail.result')}>{output && <pre>{output}</pre>}</Block>
          <Ending item={item} truncated="resultTruncated" failed="fileChangeFailed" />
        </>
      )
    default:
      return <GeneralDetails item={item} />
  }
}

/**
 * The layout for MCP calls and for tools without one of their own. It shows the arguments as they
 * are, since nothing is known about their fields.
 */
function GeneralDetails({ item }: { item: ToolCall }) {
  return (
    <>
      <ToolResultImages images={item.images} />
      {item.arguments !== undefined && (
        <Block label={t('timeline.detail.input')}>
          <pre>{inputText(item.arguments)}</pre>
        </Block>
      )}
      <Block label={t('timeline.detail.output')}>{item.output && <pre>{item.output}</pre>}</Block>
      <Ending item={item} truncated="outputTruncated" failed="toolFailed" />
    </>
  )
}

/**
 * Names for the ids that fallbackFrom can hold. An id that isn't listed here is shown as a custom
 * provider.
 */
const SEARCH_PROVIDERS: Record<string, string> = { exa: 'Exa', parallel: 'Parallel' }

function WebSearchDetails({ item }: { item: ToolCall }) {
  const { webSearch, output } = item
  const fallbackFrom = webSearch?.fallbackFrom
  return (
    <>
      <Block label={t('timeline.detail.query')}>{argumentText(item, 'query')}</Block>
      <Block label={t('timeline.detail.provider')}>{webSearch?.providerName}</Block>
      {fallbackFrom && (
        <p>
          {t('timeline.detail.fallback', {
            provider: SEARCH_PROVIDERS[fallbackFrom] ?? t('timeline.detail.customProvider'),
          })}
        </p>
      )}
      <Block label={t('timeline.detail.results')}>{output && <pre>{output}</pre>}</Block>
      <Ending item={item} truncated="resultsTruncated" failed="webSearchFailed" />
    </>
  )
}

function Target({ item }: { item: ToolCall }) {
  const path = argumentPath(item)
  const query = argumentQuery(item)
  // A read shows its file even if its arguments also hold a pattern or query. The other tools show
  // the query, with the path if there is one: a grep for "jump" in "src" fills both into one text,
  // while an ls without a query shows just the path.
  if (item.tool === 'read')
    return <Block label={t('timeline.detail.file')}>{path && <code>{path}</code>}</Block>
  if (!query) return <Block label={t('timeline.detail.path')}>{path && <code>{path}</code>}</Block>
  return (
    <Block label={t('timeline.detail.search')}>
      {path ? t('timeline.detail.queryIn', { query, path }) : query}
    </Block>
  )
}

export function ToolResultImages({ images = [] }: { images?: PromptImage[] }) {
  if (images.length === 0) return null
  // An image's own name wins. Without one, a single image gets a plain text and several are
  // numbered from 1, so index 0 reads as number 1.
  const alt = (index: number) =>
    images[index]!.name ??
    (images.length === 1
      ? t('timeline.detail.toolImage')
      : t('timeline.detail.toolImageNumber', { number: index + 1 }))
  return <ImageGallery images={images} alt={alt} />
}

function Block({ label, children }: { label: string; children: ReactNode }) {
  // An empty string, undefined or null as the content drops the label as well, which is what lets
  // callers write "output && ...". A React element counts as content even if it renders nothing.
  return children ? (
    <div className="tool-detail">
      <span className="tool-detail-label">{label}</span>
      {children}
    </div>
  ) : null
}

/**
 * The two strings are the last parts of text keys under "timeline.detail", so they must match keys
 * that exist there. The failure text is a stand-by for a call that failed without output;
 * otherwise the output already tells what happened.
 */
function Ending({ item, truncated, failed }: { item: ToolCall; truncated: string; failed: string }) {
  return (
    <>
      {item.truncated && <p>{t(`timeline.detail.${truncated}`)}</p>}
      {!item.output && item.status === 'failed' && (
        <p className="tool-detail-error">{t(`timeline.detail.${failed}`)}</p>
      )}
    </>
  )
}

function inputText(value: unknown) {
  if (typeof value === 'string') return value
  try {
    // JSON.stringify gives undefined, not a string, for a value such as undefined or a function,
    // and String covers that case.
    return JSON.stringify(value, null, 2) ?? String(value)
  } catch {
    return String(value) // a circular value
  }
}
