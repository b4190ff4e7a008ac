import { useEffect, useState } from 'react'

const SHOWN_MS = 1_200

/** Whether a copy has just been made, and what makes one. A refusal of the browser shows nothing. */
export function useCopied(copy: () => Promise<void>): [isCopied: boolean, copyNow: () => void] {
  const [copies, setCopies] = useState(0)
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (copies === 0) return
    const timer = setTimeout(() => setCopied(false), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [copies])

  function copyNow() {
    copy().then(
      () => {
        setCopied(true)
        setCopies((count) => count + 1)
      },
      () => {},
    )
  }
  return [isCopied, copyNow]
}
