import { useState } from 'react'
import {
  useRedisDialogs,
  type RedisDialog,
  type RedisDialogKind,
} from '../../store/redis/use-redis-dialogs'

export type DialogOf<Kind extends RedisDialogKind> = Extract<RedisDialog, { kind: Kind }>

/** The request to open a dialog of this kind. It is kept while the dialog fades. */
export function useRedisDialog<Kind extends RedisDialogKind>(
  kind: Kind,
): { isOpen: boolean; asked: DialogOf<Kind> | null } {
  const dialog = useRedisDialogs((state) => state.dialog)
  const open = dialog?.kind === kind ? (dialog as DialogOf<Kind>) : null
  const [asked, setAsked] = useState(open)
  if (open && open !== asked) setAsked(open)
  return { isOpen: open !== null, asked: open ?? asked }
}

export function closeRedisDialog(): void {
  useRedisDialogs.getState().close()
}
