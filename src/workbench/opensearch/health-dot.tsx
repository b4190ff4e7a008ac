import { Dot, type DotTone } from '../ui/dot'

const tones: Readonly<Record<string, DotTone>> = {
  green: 'success',
  yellow: 'warning',
  red: 'danger',
}

/** Shows health as a colour, beside a name whose row also has it in words. */
export function HealthDot({ health }: { health: string }) {
  return (
    <Dot
      tone={tones[health.toLowerCase()] ?? 'neutral'}
      className="size-1.75"
      title={`health: ${health}`}
      aria-hidden
    />
  )
}
