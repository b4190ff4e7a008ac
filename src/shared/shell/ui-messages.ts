// The talk between the shell and its script in the page, which draws the menu bar, the message boxes
// and the file dialogs. The script runs in an isolated world before any script of the page, in the
// top frame of every page, the shell's own blank ones included.
//
// Both ways carry JSON text. The script calls the binding SHELL_BINDING, which exists in its world
// only; the shell calls the global function SHELL_RECEIVER of that world.
//
// After each load the script says 'ready' and has forgotten everything. The shell then sends the
// page's state, the menu bar and every question that is still open, each under its old id.
//
// The script also stops what the browser would do by itself with a key or a right click that the
// page left alone (close, reload, save, print, zoom, find, its own menu); text editing goes on.
import type { MessageQuestion, OpenFileQuestion, SaveFileQuestion } from './questions'

export const SHELL_WORLD = 'ketrel-shell'
export const SHELL_BINDING = 'ketrelShellSend'
export const SHELL_RECEIVER = 'ketrelShellReceive'

/**
 * The script gives the page's root element this much padding at the top and `border-box`, so that a
 * body of 100 % height starts below the menu bar. Heights of `100vh` would reach below the window.
 */
export const MENU_BAR_HEIGHT = 24

/** From the shell to its script. */
export type ToShellUi =
  | { readonly type: 'page'; readonly page: ShownPage }
  | { readonly type: 'menu-bar'; readonly menus: readonly ShownMenu[] }
  /** Answered by 'answer'. */
  | { readonly type: 'ask'; readonly id: number; readonly question: MessageQuestion }
  /** Answered by 'chosen-files'. The list starts in `folder`, a full path. */
  | {
      readonly type: 'choose-open'
      readonly id: number
      readonly question: OpenFileQuestion
      readonly folder: string
    }
  | {
      readonly type: 'choose-save'
      readonly id: number
      readonly question: SaveFileQuestion
      readonly folder: string
      readonly name: string
    }
  /** Takes an open question away; nothing is answered. */
  | { readonly type: 'withdraw'; readonly id: number }
  /** The answer to a 'request' with the same number. */
  | { readonly type: 'reply'; readonly request: number; readonly reply: unknown }
  | { readonly type: 'refusal'; readonly request: number; readonly message: string }

/** From the script to the shell. */
export type FromShellUi =
  | { readonly type: 'ready' }
  /** What the page's theme classes say, at the start and after each change; for blank pages. */
  | { readonly type: 'theme'; readonly theme: ShownTheme }
  /** The user chose a menu item: by click, by keys in the menu, or by a shortcut that the page left alone. */
  | { readonly type: 'menu-chosen'; readonly menu: number; readonly item: number }
  | { readonly type: 'answer'; readonly id: number; readonly button: number }
  /** Full paths; none when dismissed. The user has already agreed to replace a file that exists. */
  | { readonly type: 'chosen-files'; readonly id: number; readonly paths: readonly string[] }
  | {
      [Name in keyof ShellUiRequests]: {
        readonly type: 'request'
        readonly request: number
        readonly name: Name
        readonly params: ShellUiRequests[Name]['params']
      }
    }[keyof ShellUiRequests]

/**
 * What the page shows. Above an empty one, the shell draws itself in the last theme that
 * it knows, and dims nothing behind its dialogs.
 */
export type ShownPage =
  { readonly state: 'loaded' } | { readonly state: 'empty'; readonly theme?: ShownTheme }

export interface ShownTheme {
  readonly dark: boolean
  readonly palette?: string // 'nord' for the class theme-nord
}

export interface ShownMenu {
  readonly label: string
  readonly items: readonly ShownMenuItem[]
}

export type ShownMenuItem =
  | { readonly kind: 'separator' }
  | {
      readonly kind: 'item'
      readonly label: string
      /** As an accelerator: 'CmdOrCtrl+Shift+S'. The script shows it in the system's own way. */
      readonly shortcut?: string
      /** The browser runs the shortcut by itself on the focused text: undo, copy, paste… */
      readonly editsText?: boolean
    }

/** What the file dialogs ask of the disk. A failure is a 'refusal' in words for the user. */
export interface ShellUiRequests {
  places: { params: Record<string, never>; reply: Places }
  'list-folder': { params: { readonly folder: string }; reply: FolderListing }
  /**
   * What a typed text means: a name or path below `folder`, a full path, or one that starts with
   * `~`. An existing place gives its kind, anything else is 'missing' and tells its nearest parent.
   */
  'find-path': { params: { readonly folder: string; readonly text: string }; reply: FoundPath }
  /** Names in the last folder of a half typed path that continue it, folders first. */
  'complete-path': {
    params: { readonly folder: string; readonly text: string; readonly foldersOnly: boolean }
    reply: PathCompletions
  }
  /** Replies with the new folder's full path. Refuses an existing name, or a path in place of a name. */
  'create-folder': {
    params: { readonly folder: string; readonly name: string }
    reply: { readonly path: string }
  }
}

export interface Places {
  readonly places: readonly Place[] // those that exist
  readonly recent: readonly Place[] // folders that files were last chosen from, newest first
}

export interface Place {
  readonly kind: 'home' | 'documents' | 'downloads' | 'folder'
  readonly label: string
  readonly path: string
}

export interface FolderListing {
  readonly path: string
  /** As the path field shows it, with a separator at the end: '~/Documents/exports/'. */
  readonly shownPath: string
  readonly parent?: string // none at the top
  readonly entries: readonly FolderEntry[]
}

export interface FolderEntry {
  readonly name: string
  readonly path: string
  readonly kind: 'folder' | 'file' // of a link: what it leads to
  readonly size: number // bytes
  readonly changedAt: number // milliseconds since 1970
  readonly hidden: boolean
}

export interface FoundPath {
  readonly kind: 'folder' | 'file' | 'missing'
  readonly path: string
  readonly name: string // the last part of the path
  readonly parent: string // the folder that holds it
  readonly parentExists: boolean
}

export interface PathCompletions {
  /** Where in the text the name begins that the completions replace. */
  readonly start: number
  readonly names: readonly string[] // folders end with a separator; a few dozen at most
}
