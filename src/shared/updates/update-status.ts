// Where an update stands, and how the last restart into one ended.

export type UpdateStatus =
  | { readonly kind: 'idle' }
  | { readonly kind: 'checking' }
  | { readonly kind: 'not-available'; readonly version: string; readonly checkedAt: number }
  | { readonly kind: 'available'; readonly version: string }
  | {
      readonly kind: 'available-manual' // this installation has to be updated by hand
      readonly version: string
      readonly downloadUrl: string
      readonly reason?: string
    }
  | {
      readonly kind: 'downloading'
      readonly percent: number
      readonly bytesPerSecond: number
      readonly transferred: number
      readonly total: number
    }
  | { readonly kind: 'downloaded'; readonly version: string }
  | { readonly kind: 'restarting'; readonly version: string }
  | { readonly kind: 'error'; readonly message: string }

export interface UpdateLaunchInfo {
  readonly resume: boolean // open the recorded connection again
  readonly connectionId: string | null
  readonly outcome: 'none' | 'updated' | 'failed'
  readonly version: string | null
  readonly logPath: string | null
  readonly downloadUrl: string | null
}

export const noUpdateLaunch: UpdateLaunchInfo = {
  resume: false,
  connectionId: null,
  outcome: 'none',
  version: null,
  logPath: null,
  downloadUrl: null,
}
