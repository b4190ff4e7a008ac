// The menu bar as the application describes it; the shell draws it and reports what was chosen.

export type MenuRole =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'delete'
  | 'selectAll'
  | 'minimize'
  | 'zoom'
  | 'toggleFullScreen'
  | 'reload'
  | 'developerTools'
  | 'close'
  | 'quit'
  | 'about'

export type MenuItem =
  | { readonly kind: 'separator' }
  | {
      readonly kind: 'command'
      readonly label: string
      readonly shortcut?: string
      readonly choose: () => void
    }
  | {
      readonly kind: 'role'
      readonly label: string
      readonly shortcut?: string
      readonly role: MenuRole
    }

export interface Menu {
  readonly label: string
  readonly items: readonly MenuItem[]
}

export type MenuBar = readonly Menu[]
