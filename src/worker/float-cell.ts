// What does the cell of a floating-point column hold? The number, or a text where a number would be shown with
// other signs: JavaScript writes −0 as 0.

export function floatCell(value: number): number | string {
  return Object.is(value, -0) ? '-0' : value
}
