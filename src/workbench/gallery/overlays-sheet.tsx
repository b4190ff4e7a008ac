import { Copy, ExternalLink, Plus, Table2, Trash2, Workflow } from 'lucide-react'
import { useState } from 'react'
import { ErrorBoundary } from '../shell/error-boundary'
import { Button } from '../ui/button'
import { CodeBlock } from '../ui/code-block'
import { ConfirmDialog } from '../ui/confirm-dialog'
import { ContextMenu } from '../ui/context-menu'
import { DataTable } from '../ui/data-table'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../ui/dialog'
import { EmptyState } from '../ui/empty-state'
import { Field } from '../ui/field'
import { Input } from '../ui/input'
import { Loading } from '../ui/loading'
import { Menu, MenuLabel, MenuSeparator } from '../ui/menu'
import { MenuContent } from '../ui/menu-content'
import { MenuItem } from '../ui/menu-item'
import { Notice } from '../ui/notice'
import { Popover, PopoverContent, PopoverTrigger } from '../ui/popover'
import { ResizeHandle } from '../ui/resize-handle'
import { SidebarEmpty } from '../ui/sidebar-empty'
import { Card, Line } from './gallery-frame'

export function OverlaysSheet() {
  return (
    <div className="grid grid-cols-[420px_minmax(420px,560px)_280px] gap-3 p-2">
      <div className="flex flex-col gap-3">
        <Notices />
        <ServerWords />
        <ResizedPanel />
      </div>
      <div className="flex flex-col gap-3">
        <Dialogs />
        <EmptyAndLoading />
      </div>
      <div className="flex flex-col gap-3">
        <Card title="Menu" bare>
          <Menu aria-label="orders" className="rounded-md bg-raised shadow-popover">
            <ThingRows onDelete={() => undefined} />
          </Menu>
        </Card>
        <Card title="Empty sidebar list" bare>
          <SidebarEmpty title="No saved queries" hint="Save one with + below." />
        </Card>
        <Card title="Crash screen" bare>
          <ErrorBoundary>
            <Breakable />
          </ErrorBoundary>
        </Card>
      </div>
    </div>
  )
}

function Breakable() {
  const [broken, setBroken] = useState(false)
  if (broken) throw new Error('column is undefined')
  return (
    <Button className="self-start" onClick={() => setBroken(true)}>
      Break the page
    </Button>
  )
}

function Notices() {
  return (
    <Card title="Notices">
      <Notice tone="warning">
        This touches 1,500 rows, more than your Safe Run threshold of 1,000.
      </Notice>
      <Notice tone="danger" action={<Button size="xs">Review</Button>}>
        <strong>Commit failed — nothing was saved.</strong> Another session changed 1 row.
      </Notice>
      <Notice onDismiss={() => undefined}>Set value: 12 changes staged, 3 rows skipped.</Notice>
    </Card>
  )
}

function ServerWords() {
  const [menuAt, setMenuAt] = useState<{ x: number; y: number } | null>(null)
  return (
    <Card title="The server's own words, with a menu for the right click">
      <ContextMenu label="Message" at={menuAt} onClose={() => setMenuAt(null)}>
        <MenuItem icon={<Copy />} label="Copy" />
        <MenuItem label="Wrap lines" checked onClick={(event) => event.preventDefault()} />
      </ContextMenu>
      <CodeBlock
        tabIndex={0}
        onContextMenu={(event) => {
          event.preventDefault()
          setMenuAt({ x: event.clientX, y: event.clientY })
        }}
      >
        {
          'HINT: Perhaps you meant to reference the column "o.shipped_at".\nLINE 7:   AND o.shiped_at IS NULL'
        }
      </CodeBlock>
    </Card>
  )
}

function ResizedPanel() {
  const [width, setWidth] = useState(180)
  return (
    <Card title="Resize handle">
      <div className="flex h-20 rounded-sm ring-1 ring-line">
        <div
          style={{ width }}
          className="shrink-0 rounded-l-sm border-r border-line bg-surface p-2"
        >
          {width} px
        </div>
        <ResizeHandle
          label="Resize panel"
          edge="right"
          size={width}
          min={80}
          max={320}
          onResize={(size) => setWidth(Math.min(320, Math.max(80, Math.round(size))))}
          onResizeEnd={() => undefined}
        />
      </div>
    </Card>
  )
}

function Dialogs() {
  const [open, setOpen] = useState<'form' | 'question' | null>(null)
  const close = () => setOpen(null)
  return (
    <Card title="Dialogs and popovers">
      <Line>
        <Button onClick={() => setOpen('form')}>Open a form</Button>
        <Button onClick={() => setOpen('question')}>Ask a question</Button>
        <Popover>
          <PopoverTrigger asChild>
            <Button>Popover</Button>
          </PopoverTrigger>
          <PopoverContent aria-label="New filter" className="flex flex-col gap-3">
            <Field label="Value">{(control) => <Input {...control} className="font-mono" />}</Field>
            <Button variant="primary" className="self-end">
              <Plus /> Add filter
            </Button>
          </PopoverContent>
        </Popover>
        <Popover>
          <PopoverTrigger asChild>
            <Button>Menu</Button>
          </PopoverTrigger>
          <MenuContent aria-label="orders" className="w-60">
            <ThingRows onDelete={() => setOpen('question')} />
          </MenuContent>
        </Popover>
      </Line>
      <Dialog open={open === 'form'} onOpenChange={close}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Rename tab</DialogTitle>
            <DialogDescription>The file on disk keeps its name.</DialogDescription>
          </DialogHeader>
          <Field label="Name">
            {(control) => <Input {...control} defaultValue="late-orders" />}
          </Field>
          <DialogFooter>
            <Button onClick={close}>Cancel</Button>
            <Button variant="primary" onClick={close}>
              Rename
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
      <ConfirmDialog
        open={open === 'question'}
        onOpenChange={close}
        title="Run destructive query on production?"
        description={
          <>
            You’re about to run a destructive statement on{' '}
            <b className="font-mono text-12 font-semibold text-danger-text">Shop production</b>{' '}
            (tagged <b className="font-mono text-12 font-semibold text-danger-text">prod</b>). This
            may delete or rewrite data. Verify your <code className="text-12">WHERE</code> clause
            first.
          </>
        }
        confirmLabel="Run anyway"
        onConfirm={() => undefined}
      />
    </Card>
  )
}

function EmptyAndLoading() {
  return (
    <Card title="Empty and loading">
      <div className="grid grid-cols-2 gap-px bg-line-soft *:bg-background">
        <EmptyState
          title="No row selected"
          hint="Select a cell in the grid — or press Enter on one — to inspect its row here."
        />
        <EmptyState
          title="All columns hidden"
          action={
            <Button size="sm" variant="outline">
              Show all columns
            </Button>
          }
        />
        <Loading>Running query…</Loading>
        <DataTable
          rows={[]}
          rowKey={(_, index) => index}
          columns={[{ key: 'pid', label: 'pid', render: () => null }]}
        />
      </div>
    </Card>
  )
}

function ThingRows({ onDelete }: { onDelete: () => void }) {
  return (
    <>
      <MenuItem icon={<Table2 />} label="Open" />
      <MenuItem icon={<ExternalLink />} label="Open in new tab" />
      <MenuItem label="Open structure" className="is-focus" />
      <MenuItem icon={<Workflow />} label="Show diagram" />
      <MenuSeparator />
      <MenuItem icon={<Copy />} label="Copy name" hint="Ctrl+C" />
      <MenuLabel>Order by</MenuLabel>
      <MenuItem label="Name" checked />
      <MenuItem label="Size" checked={false} />
      <MenuSeparator />
      <MenuItem label="Import…" hint="read-only" disabled title="This connection is read-only" />
      <MenuItem icon={<Trash2 />} label="Drop…" tone="danger" onClick={onDelete} />
    </>
  )
}
