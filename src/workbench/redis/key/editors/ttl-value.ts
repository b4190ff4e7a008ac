export type TtlUnit = 's' | 'ms' | 'at'

/** Returns the typed time as the number that the server takes; undefined for no time, or one that has passed. */
export function ttlValue(unit: TtlUnit, typed: string, now = Date.now()): number | undefined {
  if (unit === 'at') {
    const moment = new Date(typed).getTime()
    return moment > now ? Math.floor(moment / 1000) : undefined
  }
  const number = Number(typed)
  return typed.trim() !== '' && Number.isSafeInteger(number) && number > 0 ? number : undefined
}
