// Keeps a list that changes by itself still while the pointer moves over it, so that the hand finds what it went for.

import { useCallback, useEffect, useRef, useState } from 'react'

const REST_MS = 500 // a hand that has stopped for so long is not on its way

/** Returns the newest value, or the one before while the pointer moves, and the handler for the element that shows it. */
export function useStill<Value>(newest: Value): [Value, () => void] {
  const [isPointed, setPointed] = useState(false)
  const [shown, setShown] = useState(newest)
  const resting = useRef<ReturnType<typeof setTimeout>>(undefined)
  if (!isPointed && shown !== newest) setShown(newest)
  useEffect(() => () => clearTimeout(resting.current), [])

  const notePointer = useCallback(() => {
    setPointed(true)
    clearTimeout(resting.current)
    resting.current = setTimeout(() => setPointed(false), REST_MS)
  }, [])
  return [isPointed ? shown : newest, notePointer]
}
