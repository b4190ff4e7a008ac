// What the desktop shell and the bridge script agree on besides the messages of the bridge itself:
// how the script learns where to connect, and what it tells and asks only the shell.

import type { FileFilter } from '../shell/questions'

export interface BridgeSetup {
  readonly socketUrl: string // ws://127.0.0.1:PORT/…
  readonly token: string // sent in the first message; good for one connection
  readonly pageOrigin: string // the script stays silent in every other document
  readonly platform: 'darwin' | 'win32' | 'linux'
}

/**
 * The text to run before the page's own scripts. The setup is an argument and no global, so that
 * page scripts never see the token. A page that loads anew needs a new token, so a new text.
 */
export function bridgeScriptFor(setup: BridgeSetup, script: string): string {
  return `(function (ketrelSetup) {\n${script}\n})(${JSON.stringify(setup)})`
}

/** The entry of the document's Server-Timing header whose `desc` names this load of the page. */
export const LOAD_ENTRY = 'load'

/**
 * One-way messages that end in the shell and reach no handler of the application.
 *
 * `filesDropped` [dropId: number]: the user dropped files on the window. The shell asks the page for
 * them with `takeDroppedFilesExpression`, finds each one's path with DOM.getFileInfo, leaves out
 * those without a path, and hands the others as one list to the listeners of
 * `ketrel:datafile:drop`. It accepts that channel from no page, so no script can make up paths.
 *
 * `openOutside` [address: string]: a link to another page, or a new window that a script asked for.
 */
export const ShellChannel = {
  filesDropped: 'shell:filesDropped',
  openOutside: 'shell:openOutside',
} as const

/**
 * Requests that the shell answers by itself, for the page's file pickers. The page learns the names of
 * the files that the user chose and a number for each, and reads and writes them by that number only.
 */
export interface PickerRequests {
  'shell:pickFiles': (question: {
    readonly several: boolean
    readonly filters: readonly FileFilter[]
  }) => Promise<PickedFile[]> // none when dismissed
  'shell:pickPlace': (question: {
    readonly suggestedName: string
    readonly filters: readonly FileFilter[]
  }) => Promise<PickedFile | undefined>
  'shell:readPicked': (id: number) => Promise<{ bytes: Uint8Array; changedAt: number }>
  'shell:writePicked': (id: number, bytes: Uint8Array) => Promise<void>
}

export interface PickedFile {
  readonly id: number
  readonly name: string
}

/** The name of the page's function that returns the `File` objects of a drop, as an array and only once. */
export const TAKE_DROPPED_FILES = '__ketrelTakeDroppedFiles'

/** Returns the expression that Runtime.evaluate runs in the page's main world to get a drop's `File` objects. */
export function takeDroppedFilesExpression(dropId: number): string {
  return `window.${TAKE_DROPPED_FILES}(${dropId})`
}
