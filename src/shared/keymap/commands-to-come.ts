// Commands that have a name and keys already, but no screen. The menu, the palette, the buttons and the
// cheat sheet leave them out, so that nothing is offered without effect. Whoever builds a screen takes its
// command off this list.

const COMMANDS_TO_COME = [] as const
export type CommandToCome = (typeof COMMANDS_TO_COME)[number]

export function hasScreen<Id extends string>(id: Id): id is Exclude<Id, CommandToCome> {
  return !COMMANDS_TO_COME.some((name) => name === id)
}
