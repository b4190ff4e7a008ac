/** What a record holds for a column. One that is called `constructor` must not find that of every object. */
export function ownValue<Value>(
  values: Readonly<Record<string, Value>> | undefined,
  column: string,
): Value | undefined {
  return values && Object.hasOwn(values, column) ? values[column] : undefined
}
