// Which dialog of the Redis screens is open? Several screens open the same ones.

import { create } from 'zustand'
import { useSession } from '../use-session'

export type RedisDialog =
  | { readonly kind: 'createKey'; readonly initialKey: string }
  | { readonly kind: 'deletePattern'; readonly initialPattern: string }
  | { readonly kind: 'subscribe' }
  | {
      readonly kind: 'renameOrCopy'
      readonly mode: 'rename' | 'copy'
      readonly keyName: string
      readonly db: number
      readonly onDone: (newKey: string) => void
    }
export type RedisDialogKind = RedisDialog['kind']

interface RedisDialogs {
  dialog: RedisDialog | null
  open(dialog: RedisDialog): void
  close(): void
}

export const useRedisDialogs = create<RedisDialogs>()((set) => ({
  dialog: null,
  open: (dialog) => set({ dialog }),
  close: () => set({ dialog: null }),
}))

// A dialog of one server must not act on the next.
useSession.subscribe(({ activeConfig }, previous) => {
  if (activeConfig !== previous.activeConfig) useRedisDialogs.getState().close()
})
