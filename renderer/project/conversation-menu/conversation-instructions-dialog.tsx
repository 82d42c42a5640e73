import type { ConversationInstructions } from '#shared/agent/agent-instructions.ts'
import { getConversationInstructions } from '../../client/requests/conversations.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { CodeBlock } from '../../ui/kit/code-block.tsx'
import { Collapsible } from '../../ui/kit/folding.tsx'
import { LoadingState } from '../../ui/kit/waiting.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import './conversation-instructions-dialog.css'
import './texts.ts'

const INSTRUCTION_SECTION_LABELS: Record<string, string> = {
  base: 'base',
  preamble: 'preamble',
  tools: 'tools',
  rules: 'rules',
  docs: 'docs',
  addendum: 'addendum',
  skills: 'skills',
  model: 'model',
  cwd: 'cwd',
  project_context: 'projectContext',
  restore_notice: 'restoreNotice',
}

interface ConversationInstructionsDialogProps {
  projectId: string
  conversationId: string
  onClose: () => void
}

/** What the agent is told in a conversation besides the messages. */
export function ConversationInstructionsDialog(props: ConversationInstructionsDialogProps) {
  const { projectId, conversationId, onClose } = props
  const { data: answer, error } = useRead(['conversation-instructions', projectId, conversationId], () =>
    getConversationInstructions(projectId, conversationId),
  )
  const text = answer && instructionsText(answer)
  return (
    <Dialog
      open
      size="lg"
      className="conversation-instructions"
      onClose={onClose}
      title={t('conversationInstructions.title')}
      description={t(
        `conversationInstructions.${answer?.kind === 'coding-agent' ? 'codingAgent' : 'description'}`,
      )}
      footer={
        <>
          {text && (
            <Button onClick={() => void navigator.clipboard.writeText(text).catch(() => undefined)}>
              {t('conversationInstructions.copyAll')}
            </Button>
          )}
          <Button onClick={onClose}>{t('common.close')}</Button>
        </>
      }
    >
      {answer ? <Instructions answer={answer} /> : error ? <p role="alert">{error}</p> : <LoadingState />}
    </Dialog>
  )
}

function Instructions({ answer }: { answer: ConversationInstructions }) {
  switch (answer.kind) {
    case 'coding-agent':
      return <CodeBlock title={t('conversationInstructions.section.addendum')} code={answer.text} />
    case 'brivalto':
      if (!answer.started) return <p>{t('conversationInstructions.notStarted')}</p>
      return (
        <>
          {answer.sections.map(({ name, text }) => (
            <Collapsible
              key={name}
              title={sectionLabel(name)}
              meta={t('conversationInstructions.characters', { count: text.length })}
              defaultOpen={name === 'addendum'}
            >
              <CodeBlock code={text} />
            </Collapsible>
          ))}
          <Collapsible
            title={t('conversationInstructions.tools')}
            meta={t('conversationInstructions.toolCount', { count: answer.tools.length })}
          >
            <dl className="conversation-instructions-tools">
              {answer.tools.map(({ name, description }) => (
                <div key={name}>
                  <dt>
                    <code>{name}</code>
                  </dt>
                  <dd>{description}</dd>
                </div>
              ))}
            </dl>
          </Collapsible>
        </>
      )
  }
}

function sectionLabel(name: string) {
  const label = INSTRUCTION_SECTION_LABELS[name]
  return label ? t(`conversationInstructions.section.${label}`) : name
}

function instructionsText(answer: ConversationInstructions) {
  if (answer.kind === 'coding-agent') return answer.text
  return answer.sections.map(({ text }) => text).join('\n\n')
}
