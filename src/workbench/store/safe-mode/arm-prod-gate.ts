// Opens the question whether a statement may run.

import type { SessionSet } from '../session/session'
import type { ProdGate } from '../session/prod-gate'
import { openDangers } from './settled-dangers'

/** Asks the user. Nothing happens while another question is open. */
export function armProdGate(set: SessionSet, gate: Omit<ProdGate, 'askedIn' | 'dangers'>): void {
  set(({ prodGate, activeConfig, connectionGen, txnState }) => {
    if (prodGate) return {}
    const dangers = openDangers(gate.sql, activeConfig?.engine)
    return { prodGate: { ...gate, dangers, askedIn: { activeConfig, connectionGen, txnState } } }
  })
}
