/** Whether Redis could have counted to this value: "12", "-0.5", "1e+20" or the score "inf". */
export function isNumberText(text: string): boolean {
  return /^-?(?:\d+(?:\.\d+)?(?:e[+-]?\d+)?|inf)$/.test(text)
}
