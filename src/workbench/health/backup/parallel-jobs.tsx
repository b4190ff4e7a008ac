import { Input } from '../../ui/input'
import { Label } from '../../ui/label'

/** How many workers the program uses at once. */
export function ParallelJobs({
  value,
  onChange,
  disabled = false,
}: {
  value: string
  onChange: (text: string) => void
  disabled?: boolean
}) {
  return (
    <Label className="flex items-center gap-2 font-normal has-disabled:opacity-40">
      Parallel jobs
      <Input
        inputMode="numeric"
        className="w-14 tabular-nums disabled:opacity-100"
        value={value}
        disabled={disabled}
        onChange={({ target }) => onChange(target.value)}
      />
    </Label>
  )
}

export function readJobs(text: string): number {
  return Math.max(1, Number.parseInt(text, 10) || 1)
}
