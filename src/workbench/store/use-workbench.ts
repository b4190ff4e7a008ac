// How this window looks at its work: carets, the inspected row, what is hidden. Nothing here belongs to
// a database session, so this store knows nothing of the session store.

import { create } from 'zustand'
import type { ColumnMeta } from '../../shared/results/query-result'
import { remember, remembered } from '../base/page-storage'

export const ROW_LIMIT_CHOICES = [100, 300, 500, 1000, 5000, null] as const // null: as many as a result holds
export type RowLimit = (typeof ROW_LIMIT_CHOICES)[number]
export const ROW_LIMIT_KEY = 'ketrel.editor.rowLimit'
export const WORD_WRAP_KEY = 'ketrel.editor.wordWrap'

export type SidebarMode = 'items' | 'queries' | 'history'
export type ResultView = 'data' | 'message' | 'chart'
export type Overlay =
  | 'codegen'
  | 'schemaDiff'
  | 'notebook'
  | 'cheatSheet'
  | 'backup'
  | 'sqliteBackup'
  | 'restore'
  | 'roles'
  | 'dbSearch'

/** Character offsets. They hold only while the text still has the length they were taken at. */
export interface Caret {
  readonly cursorOffset: number
  readonly selectionStart: number
  readonly selectionEnd: number
  readonly bufferLength: number
}

export interface EditorCursor {
  readonly line: number
  readonly column: number
  readonly offset: number
  readonly selectionLength: number
}

export interface InspectedRow {
  readonly tabId: string
  readonly rowNumber: number // as the user counts them, from 1
  readonly columnIndex: number
  readonly columns: readonly ColumnMeta[]
  readonly row: readonly unknown[]
  readonly maskedColumns?: ReadonlyMap<number, string> | undefined // kind of mask by column index
  readonly resultRowIndex?: number // -1, or absent, for a row that no result holds
  readonly copiedColumns?: ReadonlySet<number> | undefined // of a new row: what came from another one
}

export interface SelectionStats {
  readonly tabId: string
  readonly rows: number
  readonly ofRows?: string | undefined // how many there are, if these are only all of a page
  readonly cells: number
  readonly stats: readonly ColumnStat[] // one for each selected column
}

export interface ColumnStat {
  readonly col: number
  readonly name: string
  readonly cells: number
  readonly count: number // cells that are not NULL
  readonly nulls: number
  readonly numeric: boolean
  readonly numericCount: number
  readonly sum?: number
  readonly avg?: number
  readonly min?: number | string
  readonly max?: number | string
}

export interface WorkbenchView {
  hasLaunched: boolean // until then nobody knows what is saved, nor what opens first
  sidebarMode: SidebarMode
  carets: ReadonlyMap<string, Caret> // by tab id
  editorCursor: EditorCursor | null // of the editor with the focus
  inspectedRow: InspectedRow | null
  selectionStats: SelectionStats | null
  rowLimit: RowLimit
  resultViews: ReadonlyMap<string, ResultView> // by tab id; absent means 'data'
  editorHidden: boolean
  editorFocusNonce: number // raised when the editor is to take the focus
  wordWrap: boolean
  overlay: Overlay | null

  setSidebarMode(mode: SidebarMode): void
  setCaret(tabId: string, caret: Caret | null): void
  setEditorCursor(cursor: EditorCursor | null): void
  setInspectedRow(row: InspectedRow | null): void
  setSelectionStats(stats: SelectionStats | null): void
  setRowLimit(limit: RowLimit): void
  setResultView(tabId: string, view: ResultView): void
  setEditorHidden(hidden: boolean): void
  showEditor(): void
  setWordWrap(wordWrap: boolean): void
  setOverlay(overlay: Overlay | null): void
}

export const useWorkbench = create<WorkbenchView>()((set) => ({
  hasLaunched: false,
  sidebarMode: 'items',
  carets: new Map(),
  editorCursor: null,
  inspectedRow: null,
  selectionStats: null,
  rowLimit: ROW_LIMIT_CHOICES.find((limit) => String(limit) === remembered(ROW_LIMIT_KEY)) ?? null,
  resultViews: new Map(),
  editorHidden: false,
  editorFocusNonce: 0,
  wordWrap: remembered(WORD_WRAP_KEY) !== 'off',
  overlay: null,

  setSidebarMode: (sidebarMode) => set({ sidebarMode }),
  setCaret: (tabId, caret) =>
    set((view) => {
      const carets = new Map(view.carets)
      if (caret) carets.set(tabId, caret)
      else carets.delete(tabId)
      return { carets }
    }),
  setEditorCursor: (editorCursor) => set({ editorCursor }),
  setInspectedRow: (inspectedRow) => set({ inspectedRow }),
  setSelectionStats: (selectionStats) => set({ selectionStats }),
  setRowLimit(rowLimit) {
    remember(ROW_LIMIT_KEY, rowLimit === null ? null : String(rowLimit))
    set({ rowLimit })
  },
  setResultView: (tabId, view) =>
    set(({ resultViews }) => ({ resultViews: new Map(resultViews).set(tabId, view) })),
  setEditorHidden: (editorHidden) => set({ editorHidden }),
  showEditor: () =>
    set(({ editorFocusNonce }) => ({
      editorHidden: false,
      editorFocusNonce: editorFocusNonce + 1,
    })),
  setWordWrap(wordWrap) {
    remember(WORD_WRAP_KEY, wordWrap ? 'on' : 'off')
    set({ wordWrap })
  },
  setOverlay: (overlay) => set({ overlay }),
}))
