import type { ComponentProps } from 'react'
import { TextArea } from '../../ui/text-area'
import { keepLineBreaks, withPlainBreaks } from './keep-line-breaks'

type AreaProps = Omit<ComponentProps<'textarea'>, 'value' | 'onChange'>

export interface ValueAreaProps extends AreaProps {
  readonly value: string
  readonly onValue: (value: string) => void
}

/** A field for a value of the database. It keeps the value's line breaks as they are stored. */
export function ValueArea({ value, onValue, ...area }: ValueAreaProps) {
  return (
    <TextArea
      value={withPlainBreaks(value)}
      onChange={({ target }) => onValue(keepLineBreaks(value, target.value))}
      {...area}
    />
  )
}
