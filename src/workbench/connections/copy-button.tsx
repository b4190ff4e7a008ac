/*
 * Copies a text to the clipboard and shows a check mark with another label once that has worked.
 */
import { Check, Copy } from 'lucide-react'
import { useState } from 'react'
import { IconButton } from '../ui/icon-button'

export interface CopyButtonProps {
  text: string
  label: string
  copiedLabel: string
}

/** Says that it did until the focus moves on. */
export function CopyButton({ text, label, copiedLabel }: CopyButtonProps) {
  const [isCopied, setCopied] = useState(false)
  return (
    <IconButton
      variant="plain"
      label={isCopied ? copiedLabel : label}
      onBlur={() => setCopied(false)}
      onClick={() => {
        // Writing is asynchronous, so the mark waits for its success; after a refusal the button
        // simply keeps its first label.
        navigator.clipboard.writeText(text).then(
          () => setCopied(true),
          () => {}, // the browser may refuse
        )
      }}
    >
      {isCopied ? <Check /> : <Copy />}
    </IconButton>
  )
}
