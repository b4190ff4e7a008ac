// Is this value of unknown origin an object with named fields, and neither null nor an array?

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
