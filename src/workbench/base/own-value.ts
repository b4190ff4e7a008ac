/** Reads the value for a column from a record. A column called `constructor` must not find what every object has. */
export function ownValue<Value>(
  values: Readonly<Record<string, Value>> | undefined,
  column: string,
): Value | undefined {
  return values && Object.hasOwn(values, column) ? values[column] : undefined
}
