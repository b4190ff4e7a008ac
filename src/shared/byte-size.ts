// Writes a number of bytes in steps of 1,024. Screens differ in their units and in how exact they are, so both
// are given; the functions that screens call are named after their look.

export interface SizeLook {
  readonly units: readonly string[] // from 1,024 bytes on; the last one also takes all that is larger
  readonly decimals: (value: number, unit: string) => number
}

export function byteSize(bytes: number, { units, decimals }: SizeLook): string {
  if (Math.abs(bytes) < 1_024) return `${Math.round(bytes)} B`
  let value = bytes / 1_024
  let step = 0
  for (; Math.abs(value) >= 1_024 && step < units.length - 1; step++) value /= 1_024
  const unit = units[step]!
  return `${value.toFixed(decimals(value, unit))} ${unit}`
}
