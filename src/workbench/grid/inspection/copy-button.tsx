/*
 * Passes its text to writeCells as a table of one row and one cell, and shows a check mark for as
 * long as useCopied reports a copy.
 */
import { Check, Copy } from 'lucide-react'
import { IconButton, type IconButtonProps } from '../../ui/icon-button'
import { useCopied } from '../../ui/use-copied'
import { writeCells } from '../copied-cells'

/** Says for a moment that it did. */
export function CopyButton({ text, ...button }: { text: string } & IconButtonProps) {
  const [isCopied, copy] = useCopied(() => writeCells(text, [[text]]))
  return (
    <IconButton variant="plain" onClick={copy} {...button} {...(isCopied && { title: 'Copied!' })}>
      {isCopied ? <Check /> : <Copy />}
    </IconButton>
  )
}
