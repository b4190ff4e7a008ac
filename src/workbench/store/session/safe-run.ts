// The one Safe Run, and how the user decides about it.

import type { SafeRunState } from './safe-run-state'

export interface SafeRunSlice {
  safeRun: SafeRunState | null

  noteSafeRunBlocked(tabId: string): void
  runSafeRun(options?: { sql?: string; base?: number; gated?: boolean }): Promise<void>
  commitSafeRun(): Promise<void>
  commitSafeRunPartial(): Promise<void>
  undoSafeRun(): Promise<void>
  rollbackSafeRun(reason?: 'user' | 'timeout' | 'tab'): Promise<void>
  dismissSafeRun(): Promise<void>
}
