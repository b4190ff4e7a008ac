import type { KeyboardEvent } from 'react'

type KeyPress = Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey'> & {
  readonly defaultPrevented: boolean
}

/** Whether the press asks for a run, and nobody else has taken it. */
export function isRunShortcut(press: KeyPress): boolean {
  return press.key === 'Enter' && (press.metaKey || press.ctrlKey) && !press.defaultPrevented
}
