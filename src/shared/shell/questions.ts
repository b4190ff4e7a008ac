// What the application may ask the user through the shell: message boxes and file dialogs.
// Shared, because the application describes a question and a script in the page draws it.

export interface FileFilter {
  readonly name: string
  readonly extensions: readonly string[] // without the dot; '*' for any
}

export interface OpenFileQuestion {
  readonly title: string
  readonly kind: 'file' | 'files' | 'folder'
  readonly filters?: readonly FileFilter[]
  readonly showHidden?: boolean
  readonly startIn?: string
  readonly mayCreateFolder?: boolean
  readonly confirmLabel?: string
}

export interface SaveFileQuestion {
  readonly title?: string
  readonly suggestedPath: string // a name, or a full path
  readonly filters?: readonly FileFilter[]
}

export interface MessageQuestion {
  readonly title: string
  readonly text?: string
  readonly kind?: 'question' | 'warning' | 'error'
  readonly buttons: readonly string[]
  readonly defaultButton: number
  readonly dismissButton: number
  /** The button that destroys something and is drawn so. */
  readonly destructiveButton?: number
}
