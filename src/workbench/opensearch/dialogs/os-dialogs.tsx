// The dialogs that any OpenSearch screen may open. Each waits for its own piece of the store.

import { DeleteIndexDialog } from './delete-index-dialog'
import { NewIndexDialog } from './new-index/new-index-dialog'
import { OsConfirmDialog } from './os-confirm-dialog'
import { OsDocDialog } from './os-doc-dialog'

export function OsDialogs() {
  return (
    <>
      <NewIndexDialog />
      <DeleteIndexDialog />
      <OsDocDialog />
      <OsConfirmDialog />
    </>
  )
}
