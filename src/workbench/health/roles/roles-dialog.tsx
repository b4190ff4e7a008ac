/*
 * Shows the roles of the connected server in a dialog, with a list on the left and the selected
 * role's form or table rights on the right. All parts share one editor object, created in
 * `RolesOfServer` and passed down, which holds the roles, the draft, the filters and the
 * statements. Choices in the list replace the draft, edits in the pane change it, and the bar at
 * the bottom checks, previews and applies the resulting SQL. Steps that would give up staged
 * changes are passed through `askFirst`.
 */
import { Plus } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { counted } from '../../../shared/plural'
import { offersCommand } from '../../commands/run-command'
import { MigrationCheckPanel } from '../../editor/migrations/migration-check-panel'
import { useSession } from '../../store/use-session'
import { Badge } from '../../ui/badge'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { CodeBlock } from '../../ui/code-block'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { EmptyState } from '../../ui/empty-state'
import { IconButton } from '../../ui/icon-button'
import { Notice } from '../../ui/notice'
import { Segmented } from '../../ui/segmented'
import { SidebarSearch } from '../../ui/sidebar-search'
import { useDiscardQuestion } from '../../ui/use-discard-question'
import { databaseKey } from '../database-key'
import { PrivilegesSection } from './privileges-section'
import { RoleSection } from './role-section'
import { useRolesEditor, type RolesEditor } from './use-roles-editor'

interface RolesDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
}

/** Who may log in to the server, and what may they do there? Starts anew when the connection is switched. */
export function RolesDialog(dialog: RolesDialogProps) {
  // Used as the key below, so another database mounts a new `RolesOfServer`. Its roles, draft and
  // staged changes go with the old one and cannot be applied to the wrong server.
  const database = useSession((session) => databaseKey(session.activeConfig))
  return <RolesOfServer key={database} {...dialog} />
}

function RolesOfServer({ open, onOpenChange }: RolesDialogProps) {
  const editor = useRolesEditor()
  // An effect event sees the newest editor and props without being a dependency. The effect below
  // therefore runs when `open` changes, not on each render.
  const begin = useEffectEvent(() => {
    if (!offersCommand('roles')) return onOpenChange(false) // the connection was left
    // Reset comes before loading, so that the draft and filters of the last visit are not on show
    // while the roles are being read.
    editor.reset()
    void editor.load()
  })
  // Also runs on mounting, so a dialog that is open while the connection changes starts again for
  // the new server.
  useEffect(() => {
    if (open) begin()
  }, [open])
  // The first value is false when nothing is staged, and otherwise names what would be lost.
  // Closing the dialog, selecting a role and starting a new one all go through `askFirst`; another
  // action that drops the draft should do the same.
  const [askFirst, question] = useDiscardQuestion(editor.isChanged && 'the staged changes')
  return (
    <Dialog open={open} onOpenChange={(opened) => askFirst(() => onOpenChange(opened))}>
      <DialogContent
        isChanged={editor.isChanged}
        className="flex h-[min(680px,100%-48px)] max-w-232 flex-col gap-0 overflow-hidden p-0"
      >
        <DialogHeader className="px-5 pt-5 pb-3.5">
          <DialogTitle>Roles and privileges</DialogTitle>
          <DialogDescription>
            {editor.isReadOnly
              ? 'This connection is read-only, so roles can be viewed but not changed.'
              : 'Changes are staged. Preview the SQL, then apply.'}
          </DialogDescription>
        </DialogHeader>
        <div className="flex min-h-0 flex-1 border-t border-line">
          <RoleList editor={editor} askFirst={askFirst} />
          <RolePane editor={editor} />
        </div>
        {question}
      </DialogContent>
    </Dialog>
  )
}

function RoleList({
  editor,
  askFirst,
}: {
  editor: RolesEditor
  askFirst: (step: () => void) => void
}) {
  const { roles, loadError, work, isReadOnly } = editor
  const { roleFilter } = editor.view
  // Case and outer spaces do not matter: " Ann" finds "joanna". The filter only narrows the list,
  // so the selected role stays open in the pane even when its row is hidden.
  const wanted = roleFilter.trim().toLowerCase()
  const shown = roles.filter(({ name }) => name.toLowerCase().includes(wanted))
  // A draft without a loaded name is a role that does not exist on the server yet. Without the
  // check of the draft, having nothing selected would count as new as well, since there is no
  // loaded name then either.
  const isNew = work.draft !== null && work.loadedName === null
  return (
    <div className="flex w-64 shrink-0 flex-col border-r border-line">
      <div className="flex items-center gap-1 p-2">
        <SidebarSearch
          value={roleFilter}
          onChange={(text) => editor.changeView({ roleFilter: text })}
          placeholder="Filter roles"
          className="min-w-0 flex-1"
        />
        <IconButton
          variant="plain"
          label="New role"
          disabled={isReadOnly}
          onClick={() => askFirst(editor.startNew)}
        >
          <Plus />
        </IconButton>
      </div>
      <ul aria-label="Roles" className="min-h-0 flex-1 overflow-y-auto px-2 pb-2">
        {loadError !== null && (
          <li role="alert" className="px-2 py-1 text-12 text-danger-text">
            {loadError}
          </li>
        )}
        {shown.map((role) => (
          <li key={role.name}>
            <button
              type="button"
              aria-current={role.name === work.loadedName || undefined}
              onClick={() => askFirst(() => editor.select(role))}
              className={roleRow}
            >
              <span className="min-w-0 truncate">{role.name}</span>
              <span className="flex flex-wrap gap-1">
                {role.attrs.superuser && <Badge tone="danger">superuser</Badge>}
                <Badge>{role.attrs.login ? 'login' : 'group'}</Badge>
                {role.attrs.createdb && <Badge>createdb</Badge>}
                {role.memberOf.length > 0 && <Badge>{role.memberOf.length} member of</Badge>}
              </span>
            </button>
          </li>
        ))}
        {isNew && (
          <li aria-current className={cn(roleRow, 'bg-selection')}>
            New role…
          </li>
        )}
      </ul>
    </div>
  )
}

/**
 * Shared by the buttons of the roles and the plain entry for a new one. The selected look depends
 * on `aria-current` being present, whatever its value. That is why the list passes undefined for
 * the other roles: React would write false out as an attribute, and every row would look selected.
 */
const roleRow =
  'flex w-full flex-col gap-1 rounded-sm px-2 py-1.5 text-left outline-none hover:bg-hover focus-visible:shadow-focus aria-[current]:bg-selection'

function RolePane({ editor }: { editor: RolesEditor }) {
  const { work, role, isReadOnly, statements, outcome } = editor
  // Without a draft there is no bar at the bottom, which otherwise shows the outcome. It is shown
  // here instead, so that the message of the last run is not lost when the draft goes away.
  if (!work.draft) {
    return (
      <div className="flex min-w-0 flex-1 flex-col">
        <EmptyState title="No role selected" hint="Select a role, or create one." />
        {outcome && <Outcome {...outcome} className="m-3.5" />}
      </div>
    )
  }
  const isNew = work.loadedName === null
  // A new role cannot hold table rights before it exists, so its form is shown whatever section
  // was chosen. The choice itself is left alone in the view and applies again once a known role is
  // selected.
  const shown = isNew ? 'role' : editor.view.section
  return (
    <div className="flex min-w-0 flex-1 flex-col">
      <div className="flex h-10 shrink-0 items-center gap-2 px-3.5">
        <Segmented
          ariaLabel="Section"
          value={shown}
          onChange={(section) => editor.changeView({ section })}
          options={[
            { value: 'role', label: 'Role' },
            { value: 'privileges', label: 'Table privileges', disabled: isNew },
          ]}
        />
        <span className="flex-1" />
        {role && (
          <Button
            type="button"
            variant="ghost"
            aria-pressed={work.isDropping}
            className="text-danger-text"
            disabled={isReadOnly}
            onClick={editor.toggleDropping}
          >
            {work.isDropping ? 'Keep role' : 'Drop role'}
          </Button>
        )}
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto border-t border-line-soft px-4 py-3.5">
        {shown === 'role' ? <RoleSection editor={editor} /> : <PrivilegesSection editor={editor} />}
      </div>
      <Apply key={statements.length > 0 ? 'staged' : 'none'} editor={editor} />
    </div>
  )
}

/**
 * The props follow the editor's own outcome type, so a field added there can be taken up here
 * without a second declaration.
 */
function Outcome({
  failed,
  text,
  className,
}: NonNullable<RolesEditor['outcome']> & { className?: string }) {
  return (
    <Notice tone={failed ? 'danger' : 'info'} className={className}>
      {text}
    </Notice>
  )
}

function Apply({ editor }: { editor: RolesEditor }) {
  const { statements, preview, outcome, work, isReadOnly, isApplying, apply, cancel } = editor
  // This state lasts only while there are statements, or while there are none: the key given by
  // `RolePane` changes between the two and mounts the bar anew. The preview is then closed again.
  const [showsSql, setShowsSql] = useState(false)
  // Reported by the check panel, which is there only while something is staged. Because the bar is
  // mounted anew when the last statement goes, a block from a panel that has left cannot linger
  // and disable the next change.
  const [isBlocked, setBlocked] = useState(false)
  // Counts statements, not clicks. `privilegeStatements` joins the grants on one table, so ticking
  // SELECT and INSERT there adds one statement, while a grant and a revoke on the same table make
  // two.
  const count = statements.length
  // Any one of these is enough to stop applying. With two statements staged and a blocking check,
  // the button is disabled, but the SQL can still be previewed.
  const isDisabled = isReadOnly || isApplying || count === 0 || isBlocked
  return (
    <>
      <div className="flex max-h-56 shrink-0 flex-col gap-2 overflow-y-auto px-3.5 not-empty:border-t not-empty:border-line-soft not-empty:py-2">
        {count > 0 && <MigrationCheckPanel sql={preview} onBlockedChange={setBlocked} />}
        {showsSql && <CodeBlock aria-label="SQL preview">{preview || '-- No changes'}</CodeBlock>}
        {outcome && <Outcome {...outcome} />}
      </div>
      <footer className="flex h-13 shrink-0 items-center gap-2 border-t border-line bg-surface px-3.5">
        <span className="flex-1 text-fg-2">
          {count === 0 ? 'No changes' : counted(count, 'staged statement')}
        </span>
        {isApplying ? (
          // A grant waits for as long as another session keeps the table locked.
          <Button type="button" onClick={cancel}>
            Cancel
          </Button>
        ) : (
          <Button type="button" disabled={count === 0} onClick={() => setShowsSql(!showsSql)}>
            {showsSql ? 'Hide SQL' : 'Preview SQL'}
          </Button>
        )}
        <Button
          type="button"
          variant={work.isDropping ? 'destructive' : 'primary'}
          disabled={isDisabled}
          onClick={() => void apply()}
        >
          {isApplying ? 'Applying…' : work.isDropping ? 'Drop role' : 'Apply'}
        </Button>
      </footer>
    </>
  )
}
