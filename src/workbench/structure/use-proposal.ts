import { useState } from 'react'

/** What is proposed, until the user changes it. A new proposal replaces their changes. */
export function useProposal<Value>(proposed: Value): [Value, (value: Value) => void] {
  const [changed, setChanged] = useState({ proposed, value: proposed })
  return [
    changed.proposed === proposed ? changed.value : proposed,
    (value) => setChanged({ proposed, value }),
  ]
}
