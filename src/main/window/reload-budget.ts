// May a page whose process died be loaded again? A page that dies at every start would otherwise be
// loaded for ever.

const MAX_RELOADS = 3
const WITHIN_MS = 60_000

export class ReloadBudget {
  #reloads: number[] = []

  mayReloadAfterCrash(now: number): boolean {
    const recent = this.#reloads.filter((time) => time <= now && now - time < WITHIN_MS)
    const allowed = recent.length < MAX_RELOADS
    this.#reloads = allowed ? [...recent, now] : recent
    return allowed
  }
}
