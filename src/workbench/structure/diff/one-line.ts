/** For comments, which end with their line: what came behind it would run. */
export function oneLine(text: string): string {
  return text.replace(/[\r\n]/g, ' ')
}
