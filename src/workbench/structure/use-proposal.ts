import { useState } from 'react'

/** What is proposed, until the user changes it. A new proposal replaces their changes. */
export function useProposal<Value>(
  proposed: Value,
): [value: Value, change: (value: Value) => void, isChanged: boolean] {
  const [changed, setChanged] = useState({ proposed, value: proposed })
  const isChanged = changed.proposed === proposed && changed.value !== proposed
  return [
    isChanged ? changed.value : proposed,
    (value) => setChanged({ proposed, value }),
    isChanged,
  ]
}
