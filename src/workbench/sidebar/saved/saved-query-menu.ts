import type { SavedQuery } from '../../../shared/settings/saved-query'
import { useSession } from '../../store/use-session'
import type { MenuEntry } from '../sidebar-context-menu'

export interface SavedQueryMenuProps {
  readonly query: SavedQuery
  readonly folders: readonly string[]
  readonly savableKind: SavedQuery['kind'] | null // what the active tab would be saved as
  readonly onEdit: (mode: 'rename' | 'folder') => void
  readonly onAskDelete: () => void
  readonly onAskReplace: () => void
}

export function savedQueryMenu({
  query,
  folders,
  savableKind,
  onEdit,
  onAskDelete,
  onAskReplace,
}: SavedQueryMenuProps): MenuEntry[] {
  const { id, kind, folder, favorite } = query
  const { openSavedQuery, updateSavedQuery } = useSession.getState()
  const item = (label: string, onSelect: () => void): MenuEntry => ({
    type: 'item',
    label,
    onSelect,
  })
  return [
    item('Open', () => openSavedQuery(id)),
    item('Rename…', () => onEdit('rename')),
    {
      type: 'item',
      label: 'Update with current tab',
      disabled: savableKind !== kind,
      onSelect: onAskReplace,
    },
    item(
      favorite ? 'Remove from favourites' : 'Add to favourites',
      () => void updateSavedQuery(id, { favorite: !favorite }),
    ),
    { type: 'separator' },
    { type: 'label', label: 'Move to folder' },
    ...folders
      .filter((other) => other !== folder)
      .map((other) => item(other, () => void updateSavedQuery(id, { folder: other }))),
    item('New folder…', () => onEdit('folder')),
    ...(folder
      ? [item('Remove from folder', () => void updateSavedQuery(id, { folder: null }))]
      : []),
    { type: 'separator' },
    { type: 'item', label: 'Delete…', destructive: true, onSelect: onAskDelete },
  ]
}
