/*
 * Writes the given text to the clipboard on a click and swaps the icon while useCopied reports it
 * as copied.
 */
import { Check, Copy } from 'lucide-react'
import { Button } from '../../ui/button'
import { useCopied } from '../../ui/use-copied'

export function CopyTextButton({ text }: { text: string }) {
  const [isCopied, copy] = useCopied(() => navigator.clipboard.writeText(text))
  return (
    <Button type="button" size="sm" onClick={copy}>
      {isCopied ? <Check /> : <Copy />} Copy
    </Button>
  )
}
