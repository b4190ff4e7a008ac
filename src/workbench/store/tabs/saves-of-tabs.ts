// Which tabs are saving what they hold? Until the server has answered, nobody can say what closing them would lose.

const saves = new Map<string, Promise<void>>()

/** Notes that a tab saves its rows or its structure, until `save` has ended. Returns `save`. */
export function noteSave<Outcome>(tabId: string, save: Promise<Outcome>): Promise<Outcome> {
  const all = Promise.allSettled([saves.get(tabId), save]).then(() => {
    if (saves.get(tabId) === all) saves.delete(tabId)
  })
  saves.set(tabId, all)
  return save
}

/** Resolves when the tab saves nothing any more, in whatever way that has ended. */
export function saveOf(tabId: string): Promise<void> | undefined {
  return saves.get(tabId)
}

/** Resolves when no tab saves anything any more. */
export async function allSaves(): Promise<void> {
  await Promise.all(saves.values())
}
