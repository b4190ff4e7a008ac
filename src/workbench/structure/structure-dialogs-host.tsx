// The dialogs that make or fill a table, of which one is open at a time.

import { useState } from 'react'
import { useStructureDialogs } from '../store/structure/use-structure-dialogs'
import { CreateTableDialog } from './create-table-dialog'
import { CreateViewDialog } from './create-view-dialog'
import { ImportDialog } from './import/import-dialog'

export function StructureDialogsHost() {
  const target = useStructureDialogs(({ dialog }) => dialog)
  const [shown, setShown] = useState({ target, opening: 0 })
  // A closed dialog stays in view while it fades. The next one begins anew.
  if (target && target !== shown.target) setShown({ target, opening: shown.opening + 1 })
  if (!shown.target) return null

  const { kind, schema } = shown.target
  const props = {
    open: target !== null,
    schema,
    // A dialog that closes late, after its work, must not close the next one.
    onClose: () =>
      useStructureDialogs.setState(({ dialog }) =>
        dialog === shown.target ? { dialog: null } : {},
      ),
  }
  switch (kind) {
    case 'createTable':
      return <CreateTableDialog key={shown.opening} {...props} />
    case 'createView':
      return <CreateViewDialog key={shown.opening} {...props} />
    case 'import':
      return <ImportDialog key={shown.opening} {...props} target={shown.target} />
  }
}
