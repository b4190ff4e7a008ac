// What the user asks of a file dialog happens in the order asked, also when the keys are quicker than the
// disk: an Enter that follows a change of folder means the new folder, and waits for it.

/** One step. If it asks the disk, it returns a promise, and the following steps wait for that. */
export type Step = () => void | Promise<void>

export class Steps {
  #waiting: Step[] | undefined // undefined while none is under way

  /** A failure ends the steps behind it, which counted on its success. */
  constructor(private readonly failed: (error: Error) => void) {}

  add(step: Step): void {
    if (this.#waiting) this.#waiting.push(step)
    else this.beginAnew(step)
  }

  /**
   * Drops all steps and begins with this one. For the pointer, which acts on what is visible, and can leave
   * a folder that never answers.
   */
  beginAnew(step: Step): void {
    this.#waiting = [step]
    void this.#take(this.#waiting)
  }

  /** Drops the waiting steps, because the user expected another outcome when typing ahead. */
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
