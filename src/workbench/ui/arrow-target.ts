/** Where does an arrow key, Home or End lead in a row of `count` choices? Behind the last comes the first again. */
export function arrowTarget(
  key: string,
  [back, forward]: ['ArrowLeft', 'ArrowRight'] | ['ArrowUp', 'ArrowDown'],
  position: number, // -1 when none is chosen
  count: number,
): number | undefined {
  if (count === 0) return undefined
  switch (key) {
    case 'Home':
      return 0
    case 'End':
      return count - 1
    case forward:
      return (position + 1) % count
    case back:
      return position <= 0 ? count - 1 : position - 1
    default:
      return undefined
  }
}
