import { useEffect, useState } from 'react'

const SHOWN_MS = 1_200

/** Returns whether a copy was just made, and a function that makes one. If the browser refuses, nothing is shown. */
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
