// The dialogs that several Redis screens open. Each waits for its own kind in the store.

import type { ComponentType } from 'react'
import type { RedisDialogKind } from '../../store/redis/use-redis-dialogs'
import { CreateKeyDialog } from './create-key-dialog'
import { PatternDeleteDialog } from './pattern-delete-dialog'
import { RenameCopyDialog } from './rename-copy-dialog'
import { SubscribeDialog } from './subscribe-dialog'

const dialogs: Readonly<Record<RedisDialogKind, ComponentType>> = {
  createKey: CreateKeyDialog,
  deletePattern: PatternDeleteDialog,
  renameOrCopy: RenameCopyDialog,
  subscribe: SubscribeDialog,
}

/** All of these dialogs, to be drawn once, beside the keys. */
export function RedisDialogs() {
  return Object.entries(dialogs).map(([kind, Dialog]) => <Dialog key={kind} />)
}
