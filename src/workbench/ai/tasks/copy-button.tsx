/*
 * A small ghost button that writes its text to the clipboard and shows a check mark with "Copied"
 * while useCopied reports a copy.
 */
import { Check, Copy } from 'lucide-react'
import { Button } from '../../ui/button'
import { useCopied } from '../../ui/use-copied'

export function CopyButton({ text, children = 'Copy' }: { text: string; children?: string }) {
  const [isCopied, copyNow] = useCopied(() => navigator.clipboard.writeText(text))
  return (
    <Button type="button" size="sm" variant="ghost" onClick={copyNow}>
      {isCopied ? <Check /> : <Copy />} {isCopied ? 'Copied' : children}
    </Button>
  )
}
