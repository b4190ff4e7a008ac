// How the window looked last time. It opens like that at once, while the application still reads its
// settings, which then have the last word.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { WindowBounds } from '../../shared/settings/settings-shape'
import { shellLog } from '../shell-log'

const WindowLook = z.object({
  bounds: WindowBounds,
  background: z.string().regex(/^#[\da-f]{6}$/i),
})
export type WindowLook = Readonly<z.infer<typeof WindowLook>>

const FIRST_LOOK: WindowLook = { bounds: { width: 1440, height: 900 }, background: '#e9e9e9' }

export function readWindowLook(windowFolder: string): WindowLook {
  try {
    return WindowLook.parse(JSON.parse(readFileSync(join(windowFolder, 'look.json'), 'utf8')))
  } catch {
    return FIRST_LOOK
  }
}

export function saveWindowLook(windowFolder: string, { bounds, background }: WindowLook): void {
  try {
    mkdirSync(windowFolder, { recursive: true, mode: 0o700 })
    writeFileSync(join(windowFolder, 'look.json'), JSON.stringify({ bounds, background }))
  } catch (error) {
    shellLog.warn('[ketrel] could not remember how the window looked:', error)
  }
}

/** Whether a background such as '#1a1a1a' is dark. */
export function isDark(background: string): boolean {
  return parseInt(background.slice(1, 3), 16) < 0x80
}
