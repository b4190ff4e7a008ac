// What does the cell of a floating-point column hold? The number, or a text where a number would be shown with
// other signs: JavaScript writes −0 as 0.

export function floatCell(value: number): number | string {
  return Object.is(value, -0) ? '-0' : value
}

/** 0.1 as a 32-bit number is 0.10000000149011612 as a 64-bit one. */
export function shortestFloat32(value: number): number {
  for (let digits = 1; digits <= 9; digits++) {
    const shorter = Number(value.toPrecision(digits))
    if (Math.fround(shorter) === value) return shorter
  }
  return value
}
