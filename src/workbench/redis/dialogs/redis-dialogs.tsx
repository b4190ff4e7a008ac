// The dialogs that several Redis screens open. Each waits for its own kind in the store. A kind without a dialog
// is offered nowhere, so whoever builds one only enters it here.

import type { ComponentType } from 'react'
import type { RedisDialogKind } from '../../store/redis/use-redis-dialogs'

const dialogs: Partial<Record<RedisDialogKind, ComponentType>> = {}

export function hasRedisDialog(kind: RedisDialogKind): boolean {
  return kind in dialogs
}

/** Mounted once, beside the keys. */
export function RedisDialogs() {
  return Object.entries(dialogs).map(([kind, Dialog]) => <Dialog key={kind} />)
}
