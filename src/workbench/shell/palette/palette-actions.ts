// The commands that the palette offers, in the order in which it lists them.

import type { CommandId } from '../../../shared/keymap/command-id'

/**
 * Holds only what is fixed about a command. Whether it is offered at the moment, which keys it has
 * and how it runs are worked out from the id in commandEntries, at each listing.
 */
export interface PaletteAction {
  /**
   * Also becomes the id of the palette entry, with "action:" in front, so a command may be in the
   * list only once.
   */
  readonly id: CommandId
  /**
   * The tests look up several commands by this text, "Refresh" and "Back up database…" among them,
   * so a new wording has to be changed there as well.
   */
  readonly label: string
  /**
   * Other words under which the command is found. They are not displayed, and a phrase such as
   * "dry run" counts as one keyword.
   */
  readonly keywords: readonly string[]
}

/**
 * Before anything is typed, this order is what the user sees, because commandEntries filters the
 * list without sorting it. For a search the ranking decides: "backup" is a keyword of the restore
 * command too, and a test makes sure that the backup command still comes first.
 */
export const ACTIONS: readonly PaletteAction[] = [
  action('runQuery', 'Run query', 'execute'),
  action('runQueryAll', 'Run all statements', 'execute, script'),
  action(
    'safeRun',
    'Safe Run (dry run a write)',
    'dry run, preview, rollback, update, delete, transaction',
  ),
  action('cancelQuery', 'Cancel running query', 'stop, abort'),
  action('newTab', 'New query tab', 'sql, editor'),
  action('closeTab', 'Close tab'),
  action('openFile', 'Open SQL file…', 'load, import'),
  action('saveFileAs', 'Save SQL to file…', 'export, write'),
  action('commitEdits', 'Commit pending changes / save', 'apply, write'),
  action('toggleEditMode', 'Lock or unlock editing', 'edit mode, allow edits, writes, read only'),
  action('refresh', 'Refresh', 'reload, table data'),
  action('formatSql', 'Beautify SQL', 'format, pretty'),
  action('askAi', 'Ask AI about this SQL', 'assistant, explain'),
  action('toggleAi', 'Toggle AI assistant', 'chat'),
  action('exportCsv', 'Export results as CSV', 'download'),
  action('exportJson', 'Export results as JSON', 'download'),
  action('history', 'Query history'),
  action(
    'monitor',
    'Health advisor',
    'activity, sessions, pg_stat_activity, locks, indexes, vacuum, bloat',
  ),
  action('codegen', 'Generate code…', 'codegen, typescript, types'),
  action('notebook', 'Notebook…'),
  action('schemaDiff', 'Schema diff…', 'compare, migration'),
  action('compareResults', 'Compare results…', 'diff, staging, prod, rows, result compare'),
  action('checkMigration', 'Check migration…', 'lint, ddl, lock, concurrently, squawk, unsafe'),
  action('backup', 'Back up database…', 'backup, dump, pg_dump, export'),
  action('sqliteBackup', 'Export database file copy…', 'sqlite, backup, copy, file'),
  action('restore', 'Restore database…', 'pg_restore, import, backup'),
  action('roles', 'Roles and privileges…', 'users, grant, revoke, permissions'),
  action('dbSearch', 'Search in database…', 'find, grep, text, value'),
  action('erDiagram', 'Show diagram', 'er, erd, relationships, schema, foreign keys'),
  action(
    'presentationMode',
    'Toggle presentation mode',
    'mask, pii, hide, redact, screenshot, demo, sensitive',
  ),
  action(
    'pgListen',
    'Listen to notifications (LISTEN/NOTIFY)',
    'listen, notify, channel, pubsub, tail, postgres',
  ),
  action(
    'redisKeyspace',
    'Tail keyspace events',
    'redis, keyevent, notifications, expired, tail, live',
  ),
  action('splitPane', 'Split pane right', 'editor, side by side'),
  action('closePane', 'Close split pane', 'editor'),
  action('nextPane', 'Focus next pane', 'editor, split'),
  action('prevPane', 'Focus previous pane', 'editor, split'),
  action('toggleEditor', 'Toggle query editor'),
  action('toggleSidebar', 'Toggle sidebar'),
  action('toggleRightSidebar', 'Toggle right sidebar', 'details'),
  action('wordWrap', 'Toggle word wrap', 'editor'),
  action('fontBigger', 'Larger editor font', 'zoom, size'),
  action('fontSmaller', 'Smaller editor font', 'zoom, size'),
  action('toggleTheme', 'Toggle dark mode', 'theme, light'),
  action('settings', 'Settings', 'preferences'),
  action('cheatSheet', 'Keyboard shortcuts', 'keys, help'),
  action('newConnection', 'New connection'),
  action(
    'openConnectionString',
    'Open connection string…',
    'url, paste, postgres://, link, ketrel://',
  ),
  action(
    'openDataFile',
    'Open data file…',
    'duckdb, csv, tsv, parquet, json, ndjson, file, query a file',
  ),
  action(
    'attachPostgres',
    'Attach a Postgres connection to this DuckDB session…',
    'duckdb, join, postgres, live, files',
  ),
  action('openWorkspace', 'Open workspace folder…', 'team, shared, git, .ketrel, project'),
  action('supportBundle', 'Create support bundle…', 'help, logs, debug, diagnostics, report, zip'),
  action('disconnect', 'Disconnect'),
  action('newTable', 'New table…', 'create, create table, structure'),
  action('newView', 'New view…', 'create, create view, materialized'),
  action('importData', 'Import into table…', 'csv, tsv, json, ndjson, sql, load, file'),
]

/**
 * Being a function declaration, it can be called by the list above it. Keywords are split at a
 * comma followed by a space: "stop, abort" gives two, but "stop,abort" would stay a single
 * keyword. Without the argument the result is an empty list and not undefined, as for closeTab.
 */
function action(id: CommandId, label: string, keywords?: string): PaletteAction {
  return { id, label, keywords: keywords?.split(', ') ?? [] }
}
