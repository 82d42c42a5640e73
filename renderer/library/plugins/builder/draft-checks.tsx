/*
 * Reduces a draft's file errors and server tests to one state, and draws the section that explains
 * it. A test result counts only for the draft revision it was made with, so currentCheckResult
 * stands between the stored checks and everything that judges or shows them. The same state drives
 * the label here and the status in the title bar, which keeps the two in agreement.
 */
import { useState } from 'react'
import type { PluginDraftView } from '#shared/plugins/builder/draft.ts'
import type { PluginMcpTestResult } from '#shared/plugins/plugin-views.ts'
import { t } from '../../../i18n/translate.ts'
import { CheckIcon, ServerIcon, WarningIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { Disclosure } from '../../../ui/kit/folding.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import '../../../widgets/providers/texts.ts'
import '../../../widgets/plugins/setting-texts.ts'
import './texts.ts'
import type { Builder } from './use-builder.ts'

/**
 * Just the fields the state depends on, so the functions below can be called without a whole draft
 * view.
 */
type CheckedDraft = Pick<PluginDraftView, 'errors' | 'revision' | 'plugin' | 'checks'>
type DraftCheckState = 'failed' | 'untested' | 'passed'

/** The server's last test, unless the draft has changed since. */
export function currentCheckResult(
  { checks, revision }: CheckedDraft,
  server: string,
): PluginMcpTestResult | undefined {
  const check = checks?.[server]
  // A test made at revision 'old' yields undefined once the draft is at 'new', exactly as if the
  // server had never been tested. ServerCheck looks at the stored check itself to tell these two
  // apart.
  return check?.revision === revision ? check?.result : undefined
}

export function draftCheckState(draft: CheckedDraft): DraftCheckState {
  if (draft.errors.length > 0) return 'failed'
  const results = (draft.plugin?.mcpServers ?? []).map(({ id }) => currentCheckResult(draft, id))
  // Failure is looked for before gaps: with server a failed and b untested, the draft is failed,
  // not untested. A server that needs authorization also counts as failed here.
  if (results.some((result) => result && result.status !== 'connected')) return 'failed'
  // A draft without servers passes, because every is true for an empty list.
  return results.every((result) => result) ? 'passed' : 'untested'
}

const STATE_LABELS = {
  failed: 'pluginBuilder.needsChanges',
  untested: 'pluginBuilder.servicesNotTested',
  passed: 'pluginBuilder.checksPassed',
}

export function draftCheckLabel(draft: CheckedDraft): string {
  return t(STATE_LABELS[draftCheckState(draft)])
}

/** What is wrong with the draft's files, and whether its MCP servers answer. */
export function DraftChecks({ builder, draft }: { builder: Builder; draft: PluginDraftView }) {
  // Undefined until the user folds or unfolds the section. Until then it is open unless the checks
  // passed, and follows the state; afterwards the user's choice holds.
  const [choice, setChoice] = useState<boolean>()
  const state = draftCheckState(draft)
  const { errors, plugin } = draft
  return (
    <Disclosure
      variant="section"
      className="draft-checks"
      open={choice ?? state !== 'passed'}
      onOpenChange={setChoice}
      summary={
        <>
          {t('pluginBuilder.checks')}{' '}
          <small className={classes(state === 'failed' && 'is-failed')}>{draftCheckLabel(draft)}</small>
        </>
      }
    >
      <ul className="draft-rows">
        <li>
          {errors.length > 0 ? <WarningIcon className="is-failed" /> : <CheckIcon />}
          <span className="draft-row-name">{t('pluginBuilder.packageStructure')}</span>
          <small>{t(errors.length > 0 ? 'pluginBuilder.needsChanges' : 'pluginBuilder.checksPassed')}</small>
          {errors.length > 0 && (
            <div className="draft-row-more" role="alert">
              {errors.map((error, at) => (
                <p key={at}>{error}</p>
              ))}
            </div>
          )}
        </li>
        {plugin?.mcpServers.map((server) => (
          <ServerCheck key={server.id} builder={builder} draft={draft} server={server} />
        ))}
      </ul>
    </Disclosure>
  )
}

interface ServerCheckProps {
  builder: Builder
  draft: PluginDraftView
  server: { id: string; title: string }
}

/**
 * A row has three texts to choose from: the current result, a note that the stored one is
 * outdated, or that there was no test. Testing is disabled while the draft has errors or the
 * builder is blocked.
 */
function ServerCheck({ builder, draft, server: { id, title } }: ServerCheckProps) {
  const result = currentCheckResult(draft, id)
  // The running name includes the server's id, so the spinner appears on the tested row alone.
  const isTesting = builder.running === `test:${id}`
  return (
    <li>
      <ServerIcon />
      <span className="draft-row-name" title={title}>
        {title}
      </span>
      <small className={classes(result && result.status !== 'connected' && 'is-failed')}>
        {result
          ? resultText(result)
          : t(draft.checks?.[id] ? 'pluginBuilder.outdated' : 'pluginBuilder.notTested')}
      </small>
      <Button
        size="sm"
        aria-label={t('pluginBuilder.testServer', { name: title })}
        icon={isTesting && <Spinner size={14} />}
        disabled={builder.blocked || draft.errors.length > 0}
        onClick={() => builder.test(id)}
      >
        {t('pluginControls.test')}
      </Button>
      {result?.message && result.status !== 'connected' && (
        <Disclosure className="draft-row-more" summary={t('common.details')}>
          <pre>{result.message}</pre>
        </Disclosure>
      )}
    </li>
  )
}

/**
 * Any status other than connected and needs-auth reads as failed, including one added later.
 */
function resultText({ status, toolCount }: PluginMcpTestResult) {
  if (status === 'connected') return t('pluginControls.connectedTools', { count: toolCount })
  return t(status === 'needs-auth' ? 'pluginControls.authorizationRequired' : 'providers.status.failed')
}
