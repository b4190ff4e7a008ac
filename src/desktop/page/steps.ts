// What the user asks of a file dialog happens in the order asked, also when the keys are quicker than the
// disk: an Enter that follows a change of folder means the new folder, and waits for it.

/** One that asks the disk returns a promise, and holds up those behind it. */
export type Step = () => void | Promise<void>

export class Steps {
  #waiting: Step[] | undefined // undefined while none is under way

  /** A failure ends the steps behind it, which counted on its success. */
  constructor(private readonly failed: (error: Error) => void) {}

  add(step: Step): void {
    if (this.#waiting) this.#waiting.push(step)
    else this.beginAnew(step)
  }

  /** For the pointer, which means what is on the screen, and gets out of a folder that never answers. */
  beginAnew(step: Step): void {
    this.#waiting = [step]
    void this.#take(this.#waiting)
  }

  /** Things went otherwise than the user expected when typing ahead. */
  dropWaiting(): void {
    this.#waiting?.splice(0)
  }

  async #take(steps: Step[]): Promise<void> {
    try {
      while (this.#waiting === steps && steps.length > 0) {
        const disk = steps.shift()?.()
        if (disk) await disk
      }
    } catch (error) {
      if (this.#waiting === steps) this.failed(error as Error)
    } finally {
      if (this.#waiting === steps) this.#waiting = undefined
    }
  }
}
