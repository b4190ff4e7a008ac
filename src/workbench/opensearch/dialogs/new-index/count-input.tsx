import { useState } from 'react'
import { Input } from '../../../ui/input'

export interface CountInputProps {
  id: string
  value: number
  min: number
  disabled: boolean
  title: string | undefined
  onChange: (count: number) => void
}

/** Keeps what is typed as it is until the field is left, so that it can be empty for a moment. */
export function CountInput({ value, min, onChange, ...input }: CountInputProps) {
  const [typed, setTyped] = useState<string | null>(null)
  return (
    <Input
      {...input}
      type="number"
      min={min}
      value={typed ?? value}
      onChange={({ target }) => {
        setTyped(target.value)
        onChange(Math.max(min, Number(target.value) || min))
      }}
      onBlur={() => setTyped(null)}
      className="font-mono"
    />
  )
}
