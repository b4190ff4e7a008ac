/*
 * A popover menu to save the active tab, update the saved query it belongs to, or start a new one.
 * Saving as new is left to the parent, which asks for the name, while updating is confirmed here
 * and then handed to the session store. The parent supplies the trigger, so the same menu can hang
 * on different buttons.
 */
import { useState, type ComponentProps, type ReactNode } from 'react'
import type { SavedQuery } from '../../../shared/settings/saved-query'
import { useSession } from '../../store/use-session'
import { ConfirmDialog } from '../../ui/confirm-dialog'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'

/** What can be done with the active tab here. */
export function QueryActionsMenu({
  trigger,
  canSave,
  linked,
  onSaveAs,
  ...place
}: {
  trigger: ReactNode
  /**
   * When false, updating and saving are disabled, but a new query can still be started.
   */
  canSave: boolean
  linked: SavedQuery | undefined // the one that the active tab was saved as or opened from
  onSaveAs: () => void
} & Pick<ComponentProps<typeof MenuContent>, 'align' | 'side'>) {
  const { updateSavedQueryFromTab, addTab } = useSession.getState()
  // The dialog is a sibling of the popover and its state lives here, so it does not depend on the
  // menu staying open.
  const [isAsking, setAsking] = useState(false)
  // Without a linked query the update entry and its dialog are both left out, and the save entry
  // changes its wording. The update entry only opens the dialog. The saved query is replaced on
  // confirmation.
  return (
    <>
      <Popover>
        <PopoverTrigger asChild>{trigger}</PopoverTrigger>
        <MenuContent aria-label="Query actions" {...place}>
          {linked && (
            <MenuItem
              label={`Update “${linked.name}”`}
              disabled={!canSave}
              onClick={() => setAsking(true)}
            />
          )}
          <MenuItem
            label={linked ? 'Save as new query…' : 'Save current tab…'}
            disabled={!canSave}
            onClick={onSaveAs}
          />
          <MenuItem label="New SQL query" onClick={addTab} />
        </MenuContent>
      </Popover>
      {linked && (
        <ConfirmDialog
          open={isAsking}
          onOpenChange={setAsking}
          title={`Replace “${linked.name}”?`}
          description="What was saved under this name is replaced by the current tab."
          cancelLabel="Keep"
          confirmLabel="Replace"
          onConfirm={() => void updateSavedQueryFromTab(linked.id)}
        />
      )}
    </>
  )
}
