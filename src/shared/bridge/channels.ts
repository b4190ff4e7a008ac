// The named routes of every message between the page and the application process. Both sides take
// their names from these tables, so that no name is written twice.
//
// Keys ending in Event are pushed to the page; DataFileDrop and RecoverySave are sent by the page and never
// answered; everything else is a request with one answer. UpdateStatus is a request and a push.

export const IpcChannel = {
  AppMeta: 'ketrel:app:meta',
  AppSetUnsavedState: 'ketrel:app:setUnsavedState',

  ConnectionConnect: 'ketrel:conn:connect',
  ConnectionDisconnect: 'ketrel:conn:disconnect',
  ConnectionTest: 'ketrel:conn:test',
  ConnectionIntrospect: 'ketrel:conn:introspect',
  ConnectionPickFile: 'ketrel:conn:pickFile',
  ConnectionPickSqlite: 'ketrel:conn:pickSqlite',
  ConnectionWake: 'ketrel:conn:wake',
  ConnectionAsleepEvent: 'ketrel:conn:asleep',
  ConnectionRecoveredEvent: 'ketrel:conn:recovered',
  ConnectionSearchPathEvent: 'ketrel:conn:searchPath',

  SqliteBackupCopy: 'ketrel:sqlite:backupCopy',

  DataFilePick: 'ketrel:datafile:pick',
  DataFileDrop: 'ketrel:datafile:drop',

  SshHostKeyPromptEvent: 'ketrel:ssh:hostKeyPrompt',
  SshHostKeyRespond: 'ketrel:ssh:hostKeyRespond',

  WorkerResetEvent: 'ketrel:worker:reset',

  QueryRun: 'ketrel:query:run',
  QueryCancel: 'ketrel:query:cancel',
  QuerySideband: 'ketrel:query:sideband',
  QueryCommitEditBatch: 'ketrel:query:commitEditBatch',
  QueryExplain: 'ketrel:query:explain',
  QuerySafeRun: 'ketrel:query:safeRun',
  QuerySafeRunFinish: 'ketrel:query:safeRunFinish',
  QuerySafeRunUndo: 'ketrel:query:safeRunUndo',
  QueryCancelAux: 'ketrel:query:cancelAux',

  RedisScan: 'ketrel:redis:scan',
  RedisGetKey: 'ketrel:redis:getKey',
  RedisDeleteKey: 'ketrel:redis:deleteKey',
  RedisSetTtl: 'ketrel:redis:setTtl',
  RedisCommand: 'ketrel:redis:command',
  RedisOverview: 'ketrel:redis:overview',
  RedisAnalyze: 'ketrel:redis:analyze',
  RedisSlowlog: 'ketrel:redis:slowlog',
  RedisBulkDelete: 'ketrel:redis:bulkDelete',
  RedisWrite: 'ketrel:redis:write',
  RedisSubscribe: 'ketrel:redis:subscribe',
  RedisUnsubscribe: 'ketrel:redis:unsubscribe',
  RedisDeleteByPattern: 'ketrel:redis:deleteByPattern',
  RedisCancel: 'ketrel:redis:cancel',

  StructureApply: 'ketrel:structure:apply',

  ImportPickFile: 'ketrel:import:pickFile',
  ImportPreview: 'ketrel:import:preview',
  ImportRun: 'ketrel:import:run',
  ImportCancel: 'ketrel:import:cancel',

  ExportCancel: 'ketrel:export:cancel',
  ExportSave: 'ketrel:export:save',

  OsOverview: 'ketrel:os:overview',
  OsMapping: 'ketrel:os:mapping',
  OsSearch: 'ketrel:os:search',
  OsSql: 'ketrel:os:sql',
  OsAliases: 'ketrel:os:aliases',
  OsIlm: 'ketrel:os:ilm',
  OsCreateIndex: 'ketrel:os:createIndex',
  OsDeleteIndex: 'ketrel:os:deleteIndex',
  OsFieldStats: 'ketrel:os:fieldStats',
  OsRequest: 'ketrel:os:request',
  OsCancel: 'ketrel:os:cancel',

  VaultList: 'ketrel:vault:list',
  VaultDelete: 'ketrel:vault:delete',
  VaultConnectById: 'ketrel:vault:connectById',
  VaultGetConfig: 'ketrel:vault:getConfig',
  VaultSave: 'ketrel:vault:save',
  VaultDuplicate: 'ketrel:vault:duplicate',

  HistoryList: 'ketrel:history:list',
  HistoryLatest: 'ketrel:history:latest',
  HistoryText: 'ketrel:history:text',
  HistoryClear: 'ketrel:history:clear',
  HistoryDelete: 'ketrel:history:delete',

  AuditList: 'ketrel:audit:list',
  AuditVerify: 'ketrel:audit:verify',
  AuditExport: 'ketrel:audit:export',

  PgListen: 'ketrel:pg:listen',
  PgUnlisten: 'ketrel:pg:unlisten',
  PgNotify: 'ketrel:pg:notify',

  SchemaSnapshotList: 'ketrel:schemaSnapshot:list',
  SchemaSnapshotGet: 'ketrel:schemaSnapshot:get',
  SchemaSnapshotSave: 'ketrel:schemaSnapshot:save',
  SchemaSnapshotDelete: 'ketrel:schemaSnapshot:delete',

  SettingsGet: 'ketrel:settings:get',
  SettingsSet: 'ketrel:settings:set',
  SettingsClearApiKey: 'ketrel:settings:clearApiKey',

  TxnBegin: 'ketrel:txn:begin',
  TxnCommit: 'ketrel:txn:commit',
  TxnRollback: 'ketrel:txn:rollback',

  AiChat: 'ketrel:ai:chat',
  AiCancel: 'ketrel:ai:cancel',
  AiListModels: 'ketrel:ai:list-models',
  AiCliStatus: 'ketrel:ai:cli-status',
  AiCliChoosePath: 'ketrel:ai:cli-choose-path',
  AiActionResult: 'ketrel:ai:action-result',
  AiActionApproved: 'ketrel:ai:action-approved',
  AiRunReadOnly: 'ketrel:ai:run-readonly',

  MemoryList: 'ketrel:memory:list',
  MemoryAdd: 'ketrel:memory:add',
  MemoryUpdate: 'ketrel:memory:update',
  MemoryDelete: 'ketrel:memory:delete',

  CompareRun: 'ketrel:compare:run',
  CompareCancel: 'ketrel:compare:cancel',

  FormatSql: 'ketrel:sql:format',

  WindowMinimize: 'ketrel:window:minimize',
  WindowMaximizeToggle: 'ketrel:window:maximizeToggle',
  WindowClose: 'ketrel:window:close',
  WindowIsMaximized: 'ketrel:window:isMaximized',
  WindowPaste: 'ketrel:window:paste',

  UpdateCheck: 'ketrel:update:check',
  UpdateInstall: 'ketrel:update:install',
  UpdateStatus: 'ketrel:update:status',
  UpdatePrepared: 'ketrel:update:prepared',
  UpdateLaunchInfo: 'ketrel:update:launchInfo',

  RecoverySave: 'ketrel:recovery:save',
  RecoveryFlush: 'ketrel:recovery:flush',
  RecoveryLaunchInfo: 'ketrel:recovery:launchInfo',
  RecoveryResolve: 'ketrel:recovery:resolve',
  RecoveryShowLog: 'ketrel:recovery:showLog',
  RecoveryKeepTabs: 'ketrel:recovery:keepTabs',
  RecoveryKeptTabs: 'ketrel:recovery:keptTabs',

  PingMain: 'ketrel:ping:main',
  PingWorker: 'ketrel:ping:worker',

  AdminTools: 'ketrel:admin:tools',
  AdminBackup: 'ketrel:admin:backup',
  AdminRestore: 'ketrel:admin:restore',
  AdminCancel: 'ketrel:admin:cancel',
  AdminPickPath: 'ketrel:admin:pickPath',
  AdminJobEvent: 'ketrel:admin:jobEvent',
} as const
export type IpcChannel = (typeof IpcChannel)[keyof typeof IpcChannel]

export const McpChannel = {
  Status: 'ketrel:mcp:status',
  Token: 'ketrel:mcp:token',
  RegenerateToken: 'ketrel:mcp:regenerate-token',
  Setup: 'ketrel:mcp:setup',
} as const
export type McpChannel = (typeof McpChannel)[keyof typeof McpChannel]

export const SupportChannel = {
  Preview: 'ketrel:support:preview',
  Save: 'ketrel:support:save',
} as const
export type SupportChannel = (typeof SupportChannel)[keyof typeof SupportChannel]

export const WorkspaceChannel = {
  OpenDialog: 'ketrel:workspace:openDialog',
  OpenRecent: 'ketrel:workspace:openRecent',
  Close: 'ketrel:workspace:close',
  Current: 'ketrel:workspace:current',
  Recents: 'ketrel:workspace:recents',
  ForgetRecent: 'ketrel:workspace:forgetRecent',
  WriteQuery: 'ketrel:workspace:writeQuery',
  ReadQuery: 'ketrel:workspace:readQuery',
  DeleteQuery: 'ketrel:workspace:deleteQuery',
  WriteSnippets: 'ketrel:workspace:writeSnippets',
  WriteNotebook: 'ketrel:workspace:writeNotebook',
  ReadNotebook: 'ketrel:workspace:readNotebook',
  ProfileConfig: 'ketrel:workspace:profileConfig',
  SetPassword: 'ketrel:workspace:setPassword',
  ChangedEvent: 'ketrel:workspace:changed',
  LaunchTake: 'ketrel:launch:take',
  LaunchEvent: 'ketrel:launch:action',
  CliStatus: 'ketrel:cli:status',
  CliInstall: 'ketrel:cli:install',
} as const
export type WorkspaceChannel = (typeof WorkspaceChannel)[keyof typeof WorkspaceChannel]

// Each item of the application menu runs the workbench command of the same name.
export const MENU_OPERATIONS = [
  'newTab',
  'closeTab',
  'exportCsv',
  'exportJson',
  'toggleSidebar',
  'toggleEditor',
  'palette',
  'toggleAi',
  'cheatSheet',
  'runQuery',
  'runQueryAll',
  'cancelQuery',
  'history',
  'settings',
  'refresh',
  'commitEdits',
  'saveFileAs',
  'openFile',
  'backup',
  'restore',
  'roles',
  'dbSearch',
  'erDiagram',
  'splitPane',
  'openDataFile',
  'openWorkspace',
  'supportBundle',
] as const
export type MenuOperation = (typeof MENU_OPERATIONS)[number]
export type MenuChannel = `ketrel:menu:${MenuOperation}`

export function menuChannel(operation: MenuOperation): MenuChannel {
  return `ketrel:menu:${operation}`
}

// What the page may subscribe to. Any other name is refused, so that a page script cannot listen in
// on requests.
export const eventChannels = [
  ...MENU_OPERATIONS.map(menuChannel),
  'ketrel:datafile:opening',
  'ketrel:window:maximizedChanged',
  'ketrel:window:closing',
  IpcChannel.UpdateStatus,
  'ketrel:update:prepare',
  'ketrel:ai:event',
  'ketrel:redis:pubsub',
  'ketrel:txn:state',
  'ketrel:pg:notice',
  'ketrel:pg:notification',
  'ketrel:import:progress',
  'ketrel:export:progress',
  IpcChannel.WorkerResetEvent,
  IpcChannel.ConnectionAsleepEvent,
  IpcChannel.ConnectionRecoveredEvent,
  IpcChannel.ConnectionSearchPathEvent,
  IpcChannel.SshHostKeyPromptEvent,
  IpcChannel.AdminJobEvent,
  WorkspaceChannel.ChangedEvent,
  WorkspaceChannel.LaunchEvent,
] as const
export type EventChannel = (typeof eventChannels)[number]
