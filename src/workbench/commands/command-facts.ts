// What is true of each command wherever it was called from: what it needs, and how it gets along with dialogs, full
// pages and text fields. The compiler asks for a line for every command; what it does stands in `run-command.ts`.

import type { EngineCaps } from '../../shared/engines/engine-caps'
import type { CommandId } from '../../shared/keymap/command-id'
import type { GlobalBindingId } from '../../shared/keymap/keymap'

export interface CommandFacts {
  /** What the command needs of the open connection. 'connection' means that any will do. */
  readonly needs: keyof EngineCaps | 'nothing' | 'connection' | 'redis' | 'dataFiles'
  /**
   * How the command gets along with an open dialog: the dialog hides the tab that the command works on; the dialog
   * stays open; it may have to make room for what opens next; or it closes by itself if it holds no typed work.
   */
  readonly dialog: 'hidesTab' | 'stays' | 'mayClose' | 'closesIfQuiet'
  /**
   * Needs its tab in sight. Behind the settings or the history, nobody would see which statement
   * ran or which tab was closed.
   */
  readonly seesTab?: true
  readonly ofSplit?: true // there is nothing for it to do in a single pane
  readonly writes?: true // refused on a read-only connection
  readonly ownSession?: true // refused where a pooler lends the sessions
}

interface KeyFacts {
  readonly inEditor: boolean // false where the code editor binds the keys itself, or uses them otherwise
  readonly inField?: false // the keys belong to a text field that has the focus
  readonly inDialog?: true // the keys work above a dialog
  readonly repeats?: true // the command repeats while the keys are held
}

type FactsOf<Id> = Id extends GlobalBindingId ? CommandFacts & KeyFacts : CommandFacts

const facts: { readonly [Id in CommandId]: FactsOf<Id> } = {
  palette: { needs: 'nothing', dialog: 'stays', inEditor: true, inDialog: true },
  cheatSheet: { needs: 'nothing', dialog: 'mayClose', inEditor: false, inDialog: true },
  settings: { needs: 'nothing', dialog: 'closesIfQuiet', inEditor: true },
  supportBundle: { needs: 'nothing', dialog: 'stays' },
  toggleTheme: { needs: 'nothing', dialog: 'stays' },
  toggleEditMode: { needs: 'rowEdits', dialog: 'mayClose', writes: true },
  presentationMode: { needs: 'nothing', dialog: 'stays', inEditor: true, inDialog: true },

  newConnection: { needs: 'nothing', dialog: 'closesIfQuiet' },
  openConnectionString: { needs: 'nothing', dialog: 'mayClose' },
  openWorkspace: { needs: 'nothing', dialog: 'mayClose' },
  openDataFile: { needs: 'nothing', dialog: 'closesIfQuiet' },
  attachPostgres: { needs: 'dataFiles', dialog: 'mayClose' },
  disconnect: { needs: 'connection', dialog: 'stays' },

  runQuery: { needs: 'sql', dialog: 'hidesTab', inEditor: false, inField: false, seesTab: true },
  runQueryAll: { needs: 'sql', dialog: 'hidesTab', inEditor: false, inField: false, seesTab: true },
  safeRun: { needs: 'safeRun', dialog: 'hidesTab', inEditor: false, inField: false, seesTab: true },
  cancelQuery: { needs: 'sql', dialog: 'stays', inEditor: true, inDialog: true }, // the dialog may wait for the query
  formatSql: { needs: 'sql', dialog: 'hidesTab', seesTab: true },
  exportCsv: { needs: 'sql', dialog: 'hidesTab', inEditor: true, inField: false },
  exportJson: { needs: 'sql', dialog: 'hidesTab' },
  refresh: { needs: 'connection', dialog: 'stays', inEditor: true },

  newTab: { needs: 'sql', dialog: 'closesIfQuiet', inEditor: true },
  closeTab: { needs: 'connection', dialog: 'hidesTab', inEditor: true, seesTab: true },
  nextTab: { needs: 'connection', dialog: 'mayClose', inEditor: true, repeats: true },
  prevTab: { needs: 'connection', dialog: 'mayClose', inEditor: true, repeats: true },
  selectTab: { needs: 'nothing', dialog: 'mayClose', inEditor: false, repeats: true },
  openFile: { needs: 'sql', dialog: 'closesIfQuiet', inEditor: true },
  commitEdits: { needs: 'sql', dialog: 'hidesTab', inEditor: true },
  saveFileAs: { needs: 'sql', dialog: 'hidesTab', inEditor: true },

  splitPane: { needs: 'sql', dialog: 'closesIfQuiet' },
  closePane: { needs: 'sql', dialog: 'hidesTab', ofSplit: true, seesTab: true },
  nextPane: { needs: 'sql', dialog: 'mayClose', inEditor: true, repeats: true, ofSplit: true },
  prevPane: { needs: 'sql', dialog: 'mayClose', inEditor: true, repeats: true, ofSplit: true },

  toggleSidebar: { needs: 'nothing', dialog: 'stays', inEditor: true },
  toggleEditor: { needs: 'sql', dialog: 'stays', inEditor: true },
  toggleAi: { needs: 'nothing', dialog: 'stays', inEditor: true },
  askAi: { needs: 'sql', dialog: 'stays' },
  toggleRightSidebar: { needs: 'connection', dialog: 'stays', inEditor: true },
  history: { needs: 'sql', dialog: 'closesIfQuiet', inEditor: true },
  monitor: { needs: 'activity', dialog: 'closesIfQuiet' },

  checkMigration: { needs: 'pgExtras', dialog: 'stays' },
  compareResults: { needs: 'sql', dialog: 'closesIfQuiet' },
  notebook: { needs: 'sql', dialog: 'mayClose', inEditor: true },
  dbSearch: { needs: 'pgExtras', dialog: 'mayClose' },
  schemaDiff: { needs: 'pgExtras', dialog: 'mayClose', inEditor: true },
  codegen: { needs: 'sql', dialog: 'mayClose', inEditor: true },
  roles: { needs: 'roles', dialog: 'mayClose' },
  backup: { needs: 'pgBackup', dialog: 'mayClose', ownSession: true },
  restore: { needs: 'pgBackup', dialog: 'mayClose', ownSession: true },
  sqliteBackup: { needs: 'fileBackup', dialog: 'mayClose' },
  newTable: { needs: 'structureEditor', dialog: 'mayClose', writes: true },
  newView: { needs: 'structureEditor', dialog: 'mayClose', writes: true },
  importData: { needs: 'structureEditor', dialog: 'mayClose', writes: true },

  erDiagram: { needs: 'er', dialog: 'closesIfQuiet' },
  pgListen: { needs: 'pgExtras', dialog: 'closesIfQuiet', ownSession: true },
  redisKeyspace: { needs: 'redis', dialog: 'closesIfQuiet' },

  wordWrap: { needs: 'sql', dialog: 'stays' },
  fontBigger: { needs: 'sql', dialog: 'stays' },
  fontSmaller: { needs: 'sql', dialog: 'stays' },
  fontReset: { needs: 'sql', dialog: 'stays' },
}

export const commandFacts: Readonly<Record<CommandId, CommandFacts & Partial<KeyFacts>>> = facts
