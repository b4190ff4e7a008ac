// Runs what a dialog has put together, on the connection it was opened for, and shows the new table or view.

import { useState } from 'react'
import { useSession } from '../store/use-session'
import { cancelUnseenWrite } from '../store/edits/cancel-unseen-write'
import { applyStructurePlan } from './apply-structure-plan'

export interface NewRelation {
  readonly what: 'table' | 'view'
  readonly schema: string
  readonly name: string
  readonly statements: readonly string[]
}

const SENDER = 'create relation'

export function useCreation(onDone: () => void) {
  const [connection] = useState(() => useSession.getState().activeConfig)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  async function create({ what, schema, name, statements }: NewRelation): Promise<void> {
    setBusy(true)
    setError(null)
    const outcome = await applyStructurePlan(
      { transactional: statements, concurrent: [] },
      { summary: `create ${what} ${schema}.${name}`, connection, sender: SENDER },
    )
    setBusy(false)
    if (outcome.state === 'failed' || outcome.state === 'unknown') setError(outcome.message)
    if (outcome.state !== 'done') return
    onDone()
    const { activeConfig, openTable } = useSession.getState()
    if (activeConfig?.id === connection?.id) void openTable(schema, name)
  }

  /** Closes the dialog. While the server is at work, stops only that, so that its answer is still shown. */
  function cancel(): void {
    if (isBusy) void cancelUnseenWrite(useSession.getState, SENDER)
    else onDone()
  }

  return { isBusy, error, create, cancel }
}
