/*
 * Mounts the dialogs of the window side by side and leaves the code of many of them out of the
 * first load. Stores decide what is open: `AppDialogs` reduces several of them to a flag each and
 * hands it to `LazyOnOpen`. The dialogs in `overlays` share one field of the workbench store
 * instead, so opening one replaces another. A `DialogBoundary` gets the action that closes its
 * dialog in the store that opened it.
 */
import { type ComponentType } from 'react'
import { DeleteConfirmDialog } from '../connections/delete-confirm-dialog'
import { PendingEditsGateDialog } from '../connections/pending-edits-gate-dialog'
import { CloseTabsDialog } from './dialogs/close-tabs-dialog'
import { ProdGateDialog } from './dialogs/prod-gate-dialog'
import { EditConflictDialog } from './dialogs/edit-conflict-dialog'
import { useSupportBundle } from '../store/support/use-support-bundle'
import { useMigrationDialog } from '../store/structure/use-migration-dialog'
import { CommandPalette } from './palette/command-palette'
import { useMemory } from '../store/ai/memory/use-memory'
import { useExplain } from '../store/plans/use-explain'
import { SnippetEditorDialog } from '../editor/snippets/snippet-editor-dialog'
import { useSnippetEditor } from '../editor/snippets/use-snippet-editor'
import { useStructureDialogs } from '../store/structure/use-structure-dialogs'
import { useSession } from '../store/use-session'
import { useWorkbench, type Overlay } from '../store/use-workbench'
import { ask as askInWorkspace, useWorkspace } from '../store/workspace/use-workspace'
import { DialogBoundary } from '../ui/dialog-boundary'
import { lazyDialog } from '../ui/lazy-named'
import { LazyOnOpen } from '../ui/lazy-on-open'

/**
 * The import sits in a function, so loading this file doesn't request the dialog's module. The
 * string repeats the name of the export and has to change with it.
 */
const ShortcutCheatSheet = lazyDialog(
  () => import('./dialogs/shortcut-cheat-sheet'),
  'ShortcutCheatSheet',
)

const DbSearchDialog = lazyDialog(
  () => import('../structure/db-search/db-search-dialog'),
  'DbSearchDialog',
)

const SchemaDiffDialog = lazyDialog(
  () => import('../structure/diff/schema-diff-dialog'),
  'SchemaDiffDialog',
)

const CodegenDialog = lazyDialog(
  () => import('../structure/codegen/codegen-dialog'),
  'CodegenDialog',
)

const RolesDialog = lazyDialog(() => import('../health/roles/roles-dialog'), 'RolesDialog')

const BackupDialog = lazyDialog(() => import('../health/backup/backup-dialog'), 'BackupDialog')

const RestoreDialog = lazyDialog(() => import('../health/backup/restore-dialog'), 'RestoreDialog')

const SqliteBackupDialog = lazyDialog(
  () => import('../health/backup/sqlite-backup-dialog'),
  'SqliteBackupDialog',
)

/**
 * Rendered through `PlanDialog`, which supplies the target that this dialog takes as a prop.
 */
const ExplainDialog = lazyDialog(() => import('../results/plans/explain-dialog'), 'ExplainDialog')

const StructureDialogsHost = lazyDialog(
  () => import('../structure/structure-dialogs-host'),
  'StructureDialogsHost',
)

const MemoryDialog = lazyDialog(() => import('../ai/memory/memory-dialog'), 'MemoryDialog')

const SupportBundleDialog = lazyDialog(
  () => import('../settings/support/support-bundle-dialog'),
  'SupportBundleDialog',
)

const MigrationCheckDialog = lazyDialog(
  () => import('../editor/migrations/migration-check-dialog'),
  'MigrationCheckDialog',
)

const OsDialogs = lazyDialog(() => import('../opensearch/dialogs/os-dialogs'), 'OsDialogs')

const NotebookDialog = lazyDialog(
  () => import('../workspace/notebook/notebook-dialog'),
  'NotebookDialog',
)

const WorkspaceDialogs = lazyDialog(
  () => import('../workspace/questions/workspace-dialogs'),
  'WorkspaceDialogs',
)

/** The dialogs of which only one is open at a time. */
const overlays: Partial<Record<Overlay, ComponentType<OverlayProps>>> = {
  cheatSheet: ShortcutCheatSheet,
  dbSearch: DbSearchDialog,
  schemaDiff: SchemaDiffDialog,
  codegen: CodegenDialog,
  roles: RolesDialog,
  backup: BackupDialog,
  restore: RestoreDialog,
  sqliteBackup: SqliteBackupDialog,
  notebook: NotebookDialog,
}

/** Every dialog that any screen may open. Each opens from its own store, connected or not. */
export function AppDialogs() {
  // Each selector returns a flag, not the store's data. Zustand compares the results, so a change
  // that leaves the flag as it was doesn't render this whole list again.
  const showsBundle = useSupportBundle(({ open }) => open)
  const checksMigration = useMigrationDialog(({ open }) => open)
  const buildsStructure = useStructureDialogs(({ dialog }) => dialog !== null)
  const showsMemory = useMemory(({ viewing }) => viewing !== null)
  // A question is open while it isn't null, which is why the boundary below closes it by asking
  // `null`.
  const workspaceAsks = useWorkspace(({ question }) => question !== null)
  // Unlike the flags above, this one follows the connection: `OsDialogs` is wanted as long as the
  // active engine is OpenSearch, whether or not a dialog is open. Without a connection it is
  // false.
  const isCluster = useSession(({ activeConfig }) => activeConfig?.engine === 'opensearch')
  // The close handlers call `getState()` when they run, so they act on the store as it is then and
  // need no subscription. Dialogs outside `LazyOnOpen` are mounted all the time and decide for
  // themselves whether they show anything.
  return (
    <>
      <DialogBoundary onClose={() => useSession.getState().setPaletteOpen(false)}>
        <CommandPalette />
      </DialogBoundary>
      <DialogBoundary onClose={() => useSession.getState().requestDeleteConnection(null)}>
        <DeleteConfirmDialog />
      </DialogBoundary>
      <DialogBoundary onClose={() => useSession.getState().cancelConnectionAction()}>
        <PendingEditsGateDialog />
      </DialogBoundary>
      <DialogBoundary onClose={() => useSession.getState().cancelProdGate()}>
        <ProdGateDialog />
      </DialogBoundary>
      <DialogBoundary onClose={() => useSession.getState().cancelCloseTabs()}>
        <CloseTabsDialog />
      </DialogBoundary>
      <DialogBoundary onClose={() => useSession.getState().closeEditConflicts()}>
        <EditConflictDialog />
      </DialogBoundary>
      <DialogBoundary onClose={() => useSnippetEditor.getState().close()}>
        <SnippetEditorDialog />
      </DialogBoundary>
      <LazyOnOpen open={checksMigration}>
        <DialogBoundary onClose={() => useMigrationDialog.getState().close()}>
          <MigrationCheckDialog />
        </DialogBoundary>
      </LazyOnOpen>
      <LazyOnOpen open={buildsStructure}>
        <DialogBoundary onClose={() => useStructureDialogs.getState().close()}>
          <StructureDialogsHost />
        </DialogBoundary>
      </LazyOnOpen>
      <LazyOnOpen open={showsMemory}>
        <DialogBoundary onClose={() => useMemory.getState().close()}>
          <MemoryDialog />
        </DialogBoundary>
      </LazyOnOpen>
      <LazyOnOpen open={isCluster}>
        <OsDialogs />
      </LazyOnOpen>
      <DialogBoundary onClose={() => useExplain.getState().close()}>
        <PlanDialog />
      </DialogBoundary>
      <LazyOnOpen open={showsBundle}>
        <DialogBoundary onClose={() => useSupportBundle.getState().close()}>
          <SupportBundleDialog />
        </DialogBoundary>
      </LazyOnOpen>
      <LazyOnOpen open={workspaceAsks}>
        <DialogBoundary onClose={() => askInWorkspace(null)}>
          <WorkspaceDialogs />
        </DialogBoundary>
      </LazyOnOpen>
      {Object.entries(overlays).map(([name, Dialog]) => (
        <OverlayDialog key={name} name={name as Overlay} dialog={Dialog} />
      ))}
    </>
  )
}

/**
 * Subscribes to the target here and not in `AppDialogs`, so a new target renders this small part
 * alone. Without a target the lazy dialog isn't rendered at all.
 */
function PlanDialog() {
  const target = useExplain((explain) => explain.target)
  return target && <ExplainDialog target={target} />
}

/**
 * What a component must accept to stand in `overlays`. It doesn't own its visibility: it asks for
 * a change through `onOpenChange` and gets the result back as `open`.
 */
interface OverlayProps {
  open: boolean
  onOpenChange: (open: boolean) => void
}

/**
 * Ties one entry of `overlays` to the shared `overlay` field. There is one of these for each
 * entry, but at most one finds its own name in the field, which keeps two from being open
 * together.
 */
function OverlayDialog({
  name,
  dialog: Dialog,
}: {
  /**
   * `Object.entries` widens the keys to `string`, so the caller asserts this type. The type of
   * `overlays` allows no other keys.
   */
  name: Overlay
  /**
   * Taken under the name `Dialog` above, because JSX reads a lower-case tag as an HTML element.
   */
  dialog: ComponentType<OverlayProps>
}) {
  // Compares inside the selector, so a switch from `roles` to `backup` renders those two entries
  // and leaves the rest alone.
  const open = useWorkbench((view) => view.overlay === name)
  const setOverlay = useWorkbench((view) => view.setOverlay)
  // Closing by the user and closing by the boundary both end in `setOverlay(null)`.
  return (
    <LazyOnOpen open={open}>
      <DialogBoundary onClose={() => setOverlay(null)}>
        <Dialog open={open} onOpenChange={(opened) => setOverlay(opened ? name : null)} />
      </DialogBoundary>
    </LazyOnOpen>
  )
}
