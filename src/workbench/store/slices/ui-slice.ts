// What fills the main area and the right rail, and which of the app-wide screens is open.

import { activeTab } from '../tabs/patch-tab'
import type { SliceOf } from '../session/session'
import { toggled } from '../../base/toggled'
import { useWorkbench } from '../use-workbench'
import type { UiSlice } from '../session/ui'

export const createUiSlice: SliceOf<UiSlice> = (set, get) => ({
  canvasMode: 'database',
  currentSchema: null,
  entityFilter: new Set([
    'table',
    'view',
    'matview',
    'foreign',
    'partitioned',
    'function',
    'procedure',
    'sequence',
    'type',
    'extension',
  ]),
  rightPanelMode: 'details',
  editMode: false,
  dialogOpen: false,
  dialogPrefill: null,
  dialogNonce: 0,
  canvasModeBeforeConnections: 'database',
  paletteOpen: false,
  deleteConfirmConnectionId: null,

  // Remembers the page to go back to. From history, 'history' is kept; opening again while
  // connections is showing keeps it, where storing 'connections' would make closing lead nowhere.
  // The nonce grows each time, so two openings with the same prefill can be told apart.
  openDialog(prefill) {
    set(({ canvasMode, canvasModeBeforeConnections, dialogNonce }) => ({
      dialogOpen: true,
      dialogPrefill: prefill ?? null,
      dialogNonce: dialogNonce + 1,
      canvasModeBeforeConnections:
        canvasMode === 'connections' ? canvasModeBeforeConnections : canvasMode,
      canvasMode: 'connections',
    }))
  },

  // Returns to the remembered page only if connections is still showing; a page chosen since then
  // stays.
  closeDialog() {
    set(({ canvasMode, canvasModeBeforeConnections }) => ({
      dialogOpen: false,
      dialogPrefill: null,
      canvasMode: canvasMode === 'connections' ? canvasModeBeforeConnections : canvasMode,
      canvasModeBeforeConnections: 'database',
    }))
  },

  setCanvasMode(mode) {
    if (mode === 'connections') {
      // Does nothing when connections is already showing, so the prefill of the open dialog is not
      // lost.
      if (get().canvasMode !== 'connections') get().openDialog()
      return
    }
    const { canvasMode, dialogOpen } = get()
    // Going from connections to history keeps the dialog open underneath, and closePage can return
    // to it. Going to or from the database page ends it.
    const keepsEditor = dialogOpen && canvasMode !== 'database' && mode !== 'database'
    set({ canvasMode: mode, ...(!keepsEditor && { dialogOpen: false, dialogPrefill: null }) })
    if (mode === 'history') void get().loadHistory()
  },

  closePage() {
    const { canvasMode, dialogOpen, closeDialog, setCanvasMode } = get()
    // Goes back one step. The set in the next branch is used rather than openDialog, which would
    // replace the prefill and raise the nonce.
    if (canvasMode === 'connections') closeDialog()
    else if (dialogOpen) set({ canvasMode: 'connections' })
    else setCanvasMode('database')
  },

  setPaletteOpen: (paletteOpen) => set({ paletteOpen }),
  togglePalette: () => set(({ paletteOpen }) => ({ paletteOpen: !paletteOpen })),
  toggleEditMode: () => set(({ editMode }) => ({ editMode: !editMode })),
  requestDeleteConnection: (id) => set({ deleteConfirmConnectionId: id }),
  setRightPanelMode: (rightPanelMode) => set({ rightPanelMode }),

  setCurrentSchema(schema) {
    set({ currentSchema: schema })
    if (schema !== null) void get().ensureSchemaColumns(schema)
  },

  toggleEntityFilter: (kind) =>
    set(({ entityFilter }) => ({ entityFilter: toggled(entityFilter, kind) })),

  toggleEditor() {
    // For a table tab the query is shown in the right panel, so that is switched and the editor's
    // own visibility is left alone.
    if (activeTab(get())?.kind === 'table') {
      const { rightPanelMode, setRightPanelMode } = get()
      setRightPanelMode(rightPanelMode === 'query' ? 'details' : 'query')
      return
    }
    const { editorHidden, showEditor, setEditorHidden } = useWorkbench.getState()
    if (editorHidden) showEditor()
    else setEditorHidden(true)
  },

  setEditorExpanded(expanded) {
    if (!expanded) {
      useWorkbench.getState().setEditorHidden(true)
      return
    }
    // The editor needs an SQL tab in front. One that is already there is reused, which is why the
    // page and the editor are still set below.
    if (activeTab(get())?.kind !== 'sql') get().addTab()
    set({ canvasMode: 'database' })
    useWorkbench.getState().showEditor()
  },
})
