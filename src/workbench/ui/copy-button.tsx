import { Check, Copy } from 'lucide-react'
import { Button } from './button'
import { IconButton, type IconButtonProps } from './icon-button'
import { useCopied } from './use-copied'

export interface CopyButtonProps extends Omit<IconButtonProps, 'label' | 'children' | 'variant'> {
  text: string
  label?: string // the name of a bare icon
  children?: string // the words beside the icon, in place of a label
  copied?: string
  copy?: (text: string) => Promise<void>
}

/** Copies a text, and says for a moment that it did. */
export function CopyButton({
  text,
  label,
  children = 'Copy',
  copied = 'Copied',
  copy = (wanted) => navigator.clipboard.writeText(wanted),
  ...button
}: CopyButtonProps) {
  const [isCopied, copyNow] = useCopied(() => copy(text))
  const icon = isCopied ? <Check /> : <Copy />
  if (label === undefined) {
    return (
      <Button type="button" size="sm" variant="ghost" onClick={copyNow} {...button}>
        {icon} {isCopied ? copied : children}
      </Button>
    )
  }
  return (
    <IconButton
      variant="plain"
      label={label}
      onClick={copyNow}
      {...button}
      {...(isCopied && { title: copied })}
    >
      {icon}
    </IconButton>
  )
}
