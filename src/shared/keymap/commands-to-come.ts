// Commands that have a name and keys already, but no screen. The menu, the palette, the buttons and the
// cheat sheet leave them out, so that nothing is offered without effect. Whoever builds a screen takes its
// command off this list.

const COMMANDS_TO_COME: ReadonlySet<string> = new Set([
  'toggleAi',
  'askAi',
  'codegen',
  'notebook',
  'schemaDiff',
  'monitor',
  'backup',
  'sqliteBackup',
  'restore',
  'roles',
  'pgListen',
  'openWorkspace',
  'supportBundle',
  'osRun',
  'redisCliHistory',
])

export function hasScreen(commandId: string): boolean {
  return !COMMANDS_TO_COME.has(commandId)
}
