// Where the window stands, how large it is, and whether it fills the screen. The browser reports no
// moves, so whoever wants to know asks.
import type { WindowBounds } from '../desktop-shell'
import type { BrowserPage } from './browser-page'

export type WindowState = 'normal' | 'maximized' | 'minimized' | 'fullscreen'

export interface Placement {
  readonly state: WindowState
  readonly bounds: Required<WindowBounds>
}

export async function readPlacement(page: BrowserPage): Promise<Placement> {
  const { left: x, top: y, width, height, windowState } = (await findWindow(page)).bounds
  return { state: windowState, bounds: { x, y, width, height } }
}

export async function moveWindow(page: BrowserPage, bounds: Partial<WindowBounds>): Promise<void> {
  const { windowId } = await findWindow(page)
  const { x: left, y: top, width, height } = bounds
  const params = { windowId, bounds: { left, top, width, height } }
  await page.devTools.send('Browser.setWindowBounds', params)
}

export async function changeWindowState(page: BrowserPage, state: WindowState): Promise<void> {
  const { windowId, bounds } = await findWindow(page)
  const change = (windowState: WindowState) =>
    page.devTools.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
  // The browser leads out of these two only by way of the normal state.
  const detour = bounds.windowState === 'minimized' || bounds.windowState === 'fullscreen'
  if (detour && state !== 'normal') await change('normal')
  await change(state)
}

interface BrowserWindow {
  readonly windowId: number
  readonly bounds: {
    readonly left: number
    readonly top: number
    readonly width: number
    readonly height: number
    readonly windowState: WindowState
  }
}

function findWindow({ devTools, target }: BrowserPage): Promise<BrowserWindow> {
  return devTools.send<BrowserWindow>('Browser.getWindowForTarget', { targetId: target })
}
