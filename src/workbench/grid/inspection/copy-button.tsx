import { Check, Copy } from 'lucide-react'
import { IconButton, type IconButtonProps } from '../../ui/icon-button'
import { useCopied } from '../../ui/use-copied'

/** Says for a moment that it did. */
export function CopyButton({ text, ...button }: { text: string } & IconButtonProps) {
  const [isCopied, copy] = useCopied(() => navigator.clipboard.writeText(text))
  return (
    <IconButton variant="plain" onClick={copy} {...button} {...(isCopied && { title: 'Copied!' })}>
      {isCopied ? <Check /> : <Copy />}
    </IconButton>
  )
}
