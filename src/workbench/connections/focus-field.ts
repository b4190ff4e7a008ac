// Leads the user to a field of the connection form.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { watchHand } from '../base/hand-rests'
import { fieldElementId, type DiagnosisField } from './field-element-id'

const SCREEN_IS_SHOWN_MS = 250
const PATIENCE_MS = 5_000

/** Focuses the element and selects its text, so that typing replaces it. */
export function focusElement(id: string | undefined): void {
  const element = id === undefined ? null : document.getElementById(id)
  element?.focus()
  if (element instanceof HTMLInputElement) element.select()
}

/** Focuses a field of a form that is just being opened, whose screen may still have to load. */
export function focusFieldOnceShown(
  field: DiagnosisField,
  engine: ConnectionEngine | undefined,
): void {
  const id = fieldElementId(field, engine)
  if (id === undefined) return
  const deadline = Date.now() + PATIENCE_MS
  const handRests = watchHand()
  const look = () => {
    if (!handRests()) return
    if (document.getElementById(id)) focusElement(id)
    else if (Date.now() < deadline) setTimeout(look, SCREEN_IS_SHOWN_MS)
  }
  setTimeout(look, SCREEN_IS_SHOWN_MS)
}
