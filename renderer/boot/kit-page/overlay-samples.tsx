import { useRef, useState } from 'react'
import { CopyIcon, FolderOpenIcon, GlobeIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { SearchInput, TextInput } from '../../ui/kit/fields.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { CommandList } from '../../ui/overlays/command-list.tsx'
import { Dialog, Sheet } from '../../ui/overlays/dialog.tsx'
import { ContextMenuArea, PopoverMenu, type MenuItem } from '../../ui/overlays/menu.tsx'
import { Popover } from '../../ui/overlays/popover.tsx'
import { useToast } from '../../ui/overlays/toast.tsx'
import { Tooltip } from '../../ui/overlays/tooltip.tsx'
import { useConfirm } from '../../ui/overlays/use-confirm.tsx'
import { Section } from './section.tsx'

const MENU: MenuItem[] = [
  { heading: 'Project' },
  { label: 'Open', icon: <FolderOpenIcon /> },
  { label: 'Rename', shortcut: 'F2' },
  { label: 'Duplicate', icon: <CopyIcon />, description: 'With all its files' },
  { label: 'Pin to the top', checked: true },
  {
    label: 'Export',
    items: [{ label: 'Archive' }, { label: 'Picture', items: [{ label: 'PNG' }, { label: 'WebP' }] }],
  },
  { label: 'Publish', disabled: true },
  'separator',
  { label: 'Delete', danger: true },
]

export function OverlaySamples() {
  const toast = useToast()
  const [confirm, confirmDialog] = useConfirm()
  return (
    <Section title="What floats">
      <div className="kit-row">
        <PopoverMenu trigger={(props) => <Button {...props}>Menu</Button>} items={MENU} />
        <PopoverMenu
          trigger={(props) => <Button {...props}>Long menu</Button>}
          items={Array.from({ length: 40 }, (_, at) => ({ label: `Night tram ${at + 1}` }))}
          search="Search projects"
        />
        <PopoverSample />
        <Tooltip content="With more than a line of text, where a title is not enough.">
          <Button>Tooltip</Button>
        </Tooltip>
        <IconButton label="Reload the game">
          <GlobeIcon />
        </IconButton>
      </div>
      <ContextMenuArea items={MENU}>
        <div className="ui-alert">Right-click here</div>
      </ContextMenuArea>
      <div className="kit-row">
        <DialogSample />
        <SheetSample />
        <CommandSample />
        <Button
          onClick={() =>
            void confirm({
              title: 'Delete “Night Tram”?',
              description: 'The project folder goes to the bin. Published copies stay online.',
              confirmLabel: 'Delete',
              danger: true,
            }).then((answer) => toast({ title: answer ? 'Deleted' : 'Kept' }))
          }
        >
          Confirm
        </Button>
        <Button
          onClick={() =>
            toast({
              title: 'Saved to the project',
              description: 'beam-loop.ogg',
              tone: 'success',
              action: { label: 'Show', onClick() {} },
            })
          }
        >
          Toast
        </Button>
      </div>
      {confirmDialog}
    </Section>
  )
}

function PopoverSample() {
  const anchor = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  const [order, setOrder] = useState('name')
  return (
    <>
      <Button ref={anchor} aria-expanded={open} onClick={() => setOpen(!open)}>
        Popover
      </Button>
      <Popover open={open} onClose={() => setOpen(false)} anchor={anchor} label="Find a board">
        <SearchInput value={query} onChange={setQuery} />
        <div className="kit-row">
          <Select
            size="sm"
            label="Order"
            value={order}
            onChange={setOrder}
            options={[
              { value: 'name', label: 'Name' },
              { value: 'date', label: 'Date' },
            ]}
          />
          <DialogSample label="New board" />
        </div>
      </Popover>
    </>
  )
}

function DialogSample({ label = 'Dialog' }: { label?: string }) {
  const [open, setOpen] = useState(false)
  const close = () => setOpen(false)
  return (
    <>
      <Button onClick={() => setOpen(true)}>{label}</Button>
      <Dialog
        open={open}
        onClose={close}
        title="New board"
        description="It is saved in the project."
        footer={
          <>
            <Button onClick={close}>Cancel</Button>
            <Button variant="primary" onClick={close}>
              Create
            </Button>
          </>
        }
      >
        {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog opens to be written in */}
        <TextInput aria-label="Name" defaultValue="Harbour" autoFocus />
        <DialogSample />
      </Dialog>
    </>
  )
}

function SheetSample() {
  const [open, setOpen] = useState(false)
  return (
    <>
      <Button onClick={() => setOpen(true)}>Sheet</Button>
      <Sheet open={open} onClose={() => setOpen(false)} title="Run settings">
        <TextInput aria-label="Folder" defaultValue="game" disabled />
        <TextInput aria-label="Command" defaultValue="npm run dev" />
      </Sheet>
    </>
  )
}

function CommandSample() {
  const [open, setOpen] = useState(false)
  const commands = ['Show Game', 'Show Canvas', 'Hide project list'].map((label, at) => ({
    id: label,
    label,
    group: at < 2 ? 'Panels' : 'Window',
    icon: <GlobeIcon />,
    shortcut: at === 2 ? 'Ctrl B' : undefined,
    run() {},
  }))
  return (
    <>
      <Button onClick={() => setOpen(true)}>Commands</Button>
      <CommandList open={open} onClose={() => setOpen(false)} commands={commands} />
    </>
  )
}
