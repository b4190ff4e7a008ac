// The support bundle: the user reads every file of it before anything is written.

import { z } from 'zod'

export const OptionsSchema = z.object({ redactHostsAndUsers: z.boolean() })
export type OptionsSchema = z.infer<typeof OptionsSchema>

export interface BundleFile {
  readonly name: string
  readonly description: string
  readonly text: string
  readonly bytes: number
}

export interface SupportPreview {
  readonly token: string // names these very files when they are saved
  readonly files: BundleFile[]
  readonly totalBytes: number
}

export type SupportSaveResult =
  | { readonly saved: false }
  | { readonly saved: true; readonly filePath: string; readonly bytes: number }
