import { Check, Copy } from 'lucide-react'
import { Children, type ReactNode } from 'react'
import { isReadable, readableText } from '../base/readable-text'
import { Button } from './button'
import { useCopied } from './use-copied'

export interface LongTextProps {
  children: ReactNode
  mostChars?: number
}

/** Shortens a long text that a server wrote, with a button that copies the whole. */
export function LongText({ children, mostChars }: LongTextProps) {
  if (typeof children === 'string' && isReadable(children, mostChars)) return children
  return Children.map(children, (child) =>
    typeof child !== 'string' || isReadable(child, mostChars) ? (
      child
    ) : (
      <>
        {readableText(child, mostChars)} <CopyWhole text={child} />
      </>
    ),
  )
}

function CopyWhole({ text }: { text: string }) {
  const [isCopied, copy] = useCopied(() => navigator.clipboard.writeText(text))
  return (
    <Button type="button" size="xs" className="font-sans" onClick={copy}>
      {isCopied ? <Check /> : <Copy />} Copy all {text.length.toLocaleString('en-US')} characters
    </Button>
  )
}
