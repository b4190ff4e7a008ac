// The name of every command, once: keys, the application menu, the palette and buttons all use these names,
// so that a misspelt one does not compile.

import type { MenuOperation } from '../bridge/channels'
import type { BindingId, GlobalBindingId } from './keymap'

export type CommandId = GlobalBindingId | EditorCommand | MenuOperation | WithoutKeys

/** Bindings of the editor that are commands elsewhere too. */
type EditorCommand = Extract<
  BindingId,
  'askAi' | 'fontBigger' | 'fontReset' | 'fontSmaller' | 'formatSql' | 'wordWrap'
>

type WithoutKeys =
  | 'attachPostgres'
  | 'checkMigration'
  | 'closePane'
  | 'compareResults'
  | 'disconnect'
  | 'importData'
  | 'monitor'
  | 'newConnection'
  | 'newTable'
  | 'newView'
  | 'openConnectionString'
  | 'pgListen'
  | 'redisKeyspace'
  | 'sqliteBackup'
  | 'toggleEditMode'
  | 'toggleTheme'
