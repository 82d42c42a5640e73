import type { XYPosition } from '@xyflow/react'
import { useId, useState, type FormEvent } from 'react'
import { MAX_CANVAS_NAME_LENGTH } from '#shared/canvas/canvas-limits.ts'
import { t } from '../../i18n/translate.ts'
import { GridIcon, MoreIcon, PlusIcon } from '../../ui/icons/icon-set.tsx'
import { TextInput } from '../../ui/kit/fields.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { FormFooter } from '../../ui/overlays/form-footer.tsx'
import type { MenuItem } from '../../ui/overlays/menu.tsx'
import { ChipSelect } from '../../widgets/media/choices/chip-select.tsx'
import { createBoard, deleteBoard, patchBoard } from '../client/canvas-requests.ts'
import { CanvasContextMenu } from '../flow/canvas-context-menu.tsx'
import type { ListedBoard } from './agent-context.ts'
import { boardName } from './board-name.ts'
import './texts.ts'
import type { Guarded } from './use-guarded-actions.ts'

type BoardTask = { type: 'create' } | { type: 'rename' | 'delete'; board: ListedBoard }

interface BoardListProps {
  projectId: string
  boards: readonly ListedBoard[]
  activeId: string
  busy: boolean
  /** Why the last guarded action failed. */
  error: string | undefined
  guarded: Guarded
  flush: () => Promise<void>
  refresh: () => Promise<void>
  onActivate: (boardId: string) => void
}

/** The switcher to draw over the board, and its menus and dialogs, which must outlive that board's editor. */
export function useBoardSwitcher(props: BoardListProps) {
  const { projectId, boards, activeId, busy, error, guarded, flush, refresh, onActivate } = props
  const [menu, setMenu] = useState<{ id: string; point: XYPosition }>()
  const [task, setTask] = useState<BoardTask>()

  const afterSaving = (change: () => unknown) =>
    void guarded(async () => {
      await flush()
      await change()
    })
  const move = (id: string, direction: -1 | 1) =>
    afterSaving(() => patchBoard(projectId, id, { direction }).then(refresh))
  const submit = (task: BoardTask, name: string) =>
    afterSaving(async () => {
      const index = task.type === 'create' ? await createBoard(projectId, name) : undefined
      if (task.type === 'delete') await deleteBoard(projectId, task.board.id)
      if (task.type === 'rename' && name !== boardName(task.board)) {
        await patchBoard(projectId, task.board.id, { name })
      }
      await refresh()
      if (index) onActivate(index.boards.at(-1)!.id)
      setTask(undefined)
    })
  const optionsOf = (board: ListedBoard): MenuItem[] => [
    { label: t('common.rename'), onSelect: () => setTask({ type: 'rename', board }) },
    { label: t('canvas.moveUp'), disabled: board === boards[0], onSelect: () => move(board.id, -1) },
    { label: t('canvas.moveDown'), disabled: board === boards.at(-1), onSelect: () => move(board.id, 1) },
    'separator',
    {
      label: t('canvas.deleteBoard'),
      danger: true,
      disabled: boards.length === 1,
      onSelect: () => setTask({ type: 'delete', board }),
    },
  ]
  const menuBoard = boards.find(({ id }) => id === menu?.id)

  const switcher = (
    <div className="canvas-board-switcher">
      <ChipSelect
        label={t('canvas.board')}
        icon={<GridIcon size="sm" />}
        value={activeId}
        options={boards.map((board) => ({ value: board.id, label: boardName(board) }))}
        disabled={busy}
        onChange={(id) => afterSaving(() => onActivate(id))}
        action={{
          label: t('canvas.newBoard'),
          icon: <PlusIcon />,
          onSelect: () => setTask({ type: 'create' }),
        }}
        optionAction={{
          icon: <MoreIcon />,
          label: ({ label }) => t('canvas.boardOptions', { name: label }),
          onSelect: (id, { left, bottom }) => setMenu({ id, point: { x: left, y: bottom + 5 } }),
        }}
      />
    </div>
  )
  const dialogs = (
    <>
      {menu && menuBoard && (
        <CanvasContextMenu
          screenPosition={menu.point}
          label={t('canvas.boardOptions', { name: boardName(menuBoard) })}
          items={optionsOf(menuBoard)}
          onClose={() => setMenu(undefined)}
        />
      )}
      {task && (
        <BoardDialog
          task={task}
          busy={busy}
          error={error}
          onSubmit={(name) => submit(task, name)}
          onClose={() => busy || setTask(undefined)}
        />
      )}
    </>
  )
  return { switcher, dialogs }
}

const TITLES = { create: 'canvas.newBoard', rename: 'canvas.renameBoard', delete: 'canvas.deleteBoard' }

interface BoardDialogProps extends Pick<BoardListProps, 'busy' | 'error'> {
  task: BoardTask
  onSubmit: (name: string) => void
  onClose: () => void
}

function BoardDialog({ task, busy, error, onSubmit, onClose }: BoardDialogProps) {
  const formId = useId()
  const [name, setName] = useState(task.type === 'create' ? '' : boardName(task.board))
  const [submitted, setSubmitted] = useState(false)
  const deletes = task.type === 'delete'
  const submit = (event: FormEvent) => {
    event.preventDefault()
    setSubmitted(true)
    onSubmit(name.trim())
  }
  return (
    <Dialog
      open
      size="sm"
      onClose={onClose}
      title={t(TITLES[task.type])}
      description={deletes && t('canvas.confirmDeleteBoard', { name })}
      footer={
        <FormFooter form={formId} busy={busy} disabled={!name.trim()} danger={deletes} onCancel={onClose}>
          {t(deletes ? 'common.delete' : 'common.save')}
        </FormFooter>
      }
    >
      <form id={formId} className="canvas-dialog-form" onSubmit={submit}>
        {!deletes && (
          <TextInput
            // oxlint-disable-next-line jsx-a11y/no-autofocus
            autoFocus
            required
            aria-label={t('common.name')}
            placeholder={t('common.name')}
            maxLength={MAX_CANVAS_NAME_LENGTH}
            value={name}
            onFocus={({ target }) => target.select()}
            onChange={({ target }) => setName(target.value)}
          />
        )}
        {submitted && error !== undefined && <Alert tone="danger">{error}</Alert>}
      </form>
    </Dialog>
  )
}
