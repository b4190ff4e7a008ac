import { Check, Copy } from 'lucide-react'
import { useEffect, useState } from 'react'
import { IconButton, type IconButtonProps } from '../../ui/icon-button'

const SHOWN_MS = 1_200

/** Says for a moment that it did. */
export function CopyButton({ text, ...button }: { text: string } & IconButtonProps) {
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [isCopied])

  function copy() {
    navigator.clipboard.writeText(text).then(
      () => setCopied(true),
      () => {}, // the browser may refuse
    )
  }

  return (
    <IconButton variant="plain" onClick={copy} {...button} {...(isCopied && { title: 'Copied!' })}>
      {isCopied ? <Check /> : <Copy />}
    </IconButton>
  )
}
