import { formatKeys } from '../../../shared/keymap/format-binding'
import { isMac } from '../../ui/shortcut'

/** The keys that set NULL, in the grid and in the editors of its cells. */
export const SET_NULL_KEYS = formatKeys('⇧⌘⌫', isMac)

export function isSetNullKey({
  key,
  shiftKey,
  metaKey,
  ctrlKey,
}: Pick<KeyboardEvent, 'key' | 'shiftKey' | 'metaKey' | 'ctrlKey'>): boolean {
  return shiftKey && (isMac ? metaKey : ctrlKey) && (key === 'Backspace' || key === 'Delete')
}
