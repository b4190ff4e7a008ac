/*
 * Edits a tab's title in place and writes it to the session store only if it has changed.
 */
import { useSession } from '../../store/use-session'
import { InlineEdit } from '../../ui/inline-edit'

/** The title of a tab while it is changed. */
export function RenameTabField({
  id,
  title,
  onDone,
}: {
  id: string
  title: string
  onDone: () => void
}) {
  // Selects the name without its ending: in `report.sql` the dot is at 6, so `report` is selected.
  // `.env` (0) and a title without a dot (-1) are selected whole.
  const dot = title.lastIndexOf('.')
  return (
    <InlineEdit
      label="Title"
      defaultValue={title}
      selectionEnd={dot > 0 ? dot : title.length}
      onEnd={(typed) => {
        // The field is done in either case, even when nothing is renamed.
        if (typed !== undefined && typed !== title) useSession.getState().renameTab(id, typed)
        onDone()
      }}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
      className="field-sizing-content max-w-36"
    />
  )
}
