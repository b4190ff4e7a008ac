// The application's view of its window: what it can ask for, and which events it gets. `Stage` brings the
// window to the screen, and back after a crash.
import type { Placement } from '../browser/window-placement'
import type { GoneReason, ShellWindow, WindowBounds, WindowSetup } from '../desktop-shell'
import type { Stage } from './stage'

type EditCommand = Parameters<ShellWindow['edit']>[0]

export class AppWindow implements ShellWindow {
  isDestroyed = false
  isFocused = false
  #placement: Placement
  /**
   * What the listeners were last told. It stays as it is while the window is minimized, so it can
   * differ from `state`.
   */
  #maximized = false
  /**
   * Closing is allowed until a guard is set. There is one guard, not a list: a later `guardClose`
   * replaces the earlier one.
   */
  #guard: () => boolean | Promise<boolean> = () => true
  #reloadGuard: () => boolean | Promise<boolean> = () => true
  /**
   * True while a reload guard is still deciding.
   */
  #asksToReload = false
  readonly #boundsChanged: (() => void)[] = []
  readonly #maximizedChanged: ((maximized: boolean) => void)[] = []
  readonly #navigation: (() => void)[] = []
  readonly #pageGone: ((reason: GoneReason, exitCode: number) => void)[] = []
  readonly #closed: (() => void)[] = []

  constructor(
    private readonly stage: Stage,
    readonly setup: WindowSetup,
  ) {
    // Stands in until the first `reportPlacement`. Bounds with their own x and y override the
    // zeros, because they are spread last.
    this.#placement = { state: 'normal', bounds: { x: 0, y: 0, ...setup.bounds } }
  }

  get state() {
    return this.#placement.state
  }

  get bounds(): WindowBounds {
    return this.#placement.bounds
  }

  push(channel: string, ...payload: [] | [unknown]): void {
    this.stage.push(channel, payload)
  }

  setBackground(color: string): void {
    this.stage.setBackground(color)
  }

  minimize(): void {
    this.stage.changeState('minimized')
  }

  toggleMaximize(): void {
    // Only asks the stage: `state` changes when `reportPlacement` is called. From minimized or
    // full screen this asks for maximized.
    this.stage.changeState(this.state === 'maximized' ? 'normal' : 'maximized')
  }

  toggleFullScreen(): void {
    this.stage.changeState(this.state === 'fullscreen' ? 'normal' : 'fullscreen')
  }

  comeForward(): void {
    this.stage.comeForward()
  }

  close(): void {
    void this.stage.askToClose()
  }

  askToReload(): void {
    void this.#reloadIfAllowed()
  }

  /**
   * Does not ask the reload guard; `askToReload` does.
   */
  reload(): void {
    this.stage.reload()
  }

  toggleDeveloperTools(): void {
    this.stage.toggleDeveloperTools()
  }

  edit(command: EditCommand): void {
    this.stage.edit(command)
  }

  onBoundsChanged(listener: () => void): void {
    this.#boundsChanged.push(listener)
  }

  onMaximizedChanged(listener: (maximized: boolean) => void): void {
    this.#maximizedChanged.push(listener)
  }

  onNavigation(listener: () => void): void {
    this.#navigation.push(listener)
  }

  onPageGone(listener: (reason: GoneReason, exitCode: number) => void): void {
    this.#pageGone.push(listener)
  }

  guardClose(guard: () => boolean | Promise<boolean>): void {
    this.#guard = guard
  }

  guardReload(guard: () => boolean | Promise<boolean>): void {
    this.#reloadGuard = guard
  }

  onClosed(listener: () => void): void {
    this.#closed.push(listener)
  }

  /** Whether the application lets the window close. This method and the following ones are for `Stage`. */

  async mayClose(): Promise<boolean> {
    return this.#guard()
  }

  reportPlacement(placement: Placement): void {
    const before = this.#placement
    // Stored before any listener runs, so that `state` and `bounds` already give the new values to
    // them.
    this.#placement = placement
    // Compares by content, since an equal placement may be a new object. A change of state alone
    // also reaches the bounds listeners.
    if (JSON.stringify(before) === JSON.stringify(placement)) return
    for (const listener of this.#boundsChanged) listener()
    // Maximized, minimized, maximized again tells the listeners nothing more; maximized,
    // minimized, normal tells them false once, at the end.
    if (placement.state === 'minimized') return // it comes back as it was
    const maximized = placement.state === 'maximized'
    if (maximized === this.#maximized) return
    this.#maximized = maximized
    for (const listener of this.#maximizedChanged) listener(maximized)
  }

  reportNavigation(): void {
    for (const listener of this.#navigation) listener()
  }

  reportPageGone(reason: GoneReason, exitCode: number): void {
    for (const listener of this.#pageGone) listener(reason, exitCode)
  }

  reportClosed(): void {
    // Set before the listeners run, so they see a destroyed window, and a reload whose guard is
    // still deciding will not go ahead.
    this.isDestroyed = true
    this.isFocused = false
    for (const listener of this.#closed) listener()
  }

  async #reloadIfAllowed(): Promise<void> {
    // A second request during the wait is dropped, so the guard is not asked twice at once.
    if (this.#asksToReload) return
    this.#asksToReload = true
    try {
      // The guard may take its time, and the window can be closed meanwhile, so this is checked
      // after the answer.
      if ((await this.#reloadGuard()) && !this.isDestroyed) this.reload()
    } finally {
      // Also reached when the guard throws; otherwise every later request would be dropped.
      this.#asksToReload = false
    }
  }
}
