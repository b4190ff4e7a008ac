/** The pattern of the channels on which a server tells every change to the keys of a database. */
export function keyeventPattern(db: number): string {
  return `__keyevent@${Math.max(0, Math.floor(db))}__:*`
}
