import { useEffect, useEffectEvent, useState } from 'react'
import type { FieldControl } from '../ui/field'
import { Input } from '../ui/input'

export const TEXT_SETTING_DEBOUNCE_MS = 300

export interface DebouncedSettingsInputProps extends Partial<FieldControl> {
  value: string // as it is stored; a secret is always empty here
  onCommit: (text: string) => Promise<string | null> // resolves to the reason when the text was not stored
  type?: 'text' | 'password'
  placeholder?: string
}

/**
 * A line of text that is stored by itself: a moment after the last key, or when the field is left. To empty
 * it after its secret was removed, give it another `key`.
 */
export function DebouncedSettingsInput({
  value: stored,
  onCommit,
  type = 'text',
  ...input
}: DebouncedSettingsInputProps) {
  const [text, setText] = useState(stored)
  const [seen, setSeen] = useState(stored)
  const [committed, setCommitted] = useState<string | null>(stored)
  if (stored !== seen) {
    setSeen(stored)
    // A change of `stored` that comes from this field must not replace what the user has typed since.
    if (stored !== committed) setText(stored)
    setCommitted(stored)
  }

  async function commit() {
    if (text === stored || text === committed) return
    setCommitted(text)
    const failure = await onCommit(text)
    if (failure !== null) setCommitted(null) // leaving the field tries it again
  }
  const commitLatest = useEffectEvent(() => void commit())
  useEffect(() => {
    const timer = setTimeout(commitLatest, TEXT_SETTING_DEBOUNCE_MS)
    return () => clearTimeout(timer)
  }, [text, stored]) // `stored`: a text that was changed back while it was being stored differs only afterwards
  useEffect(() => () => commitLatest(), [])

  return (
    <Input
      {...input}
      type={type}
      value={text}
      autoComplete={type === 'password' ? 'new-password' : 'off'}
      spellCheck={false}
      onChange={({ target }) => setText(target.value)}
      onBlur={() => void commit()}
    />
  )
}
