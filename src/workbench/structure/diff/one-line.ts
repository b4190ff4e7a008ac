/** Makes a text fit into a SQL comment, which ends with its line: a second line would run as SQL. */
export function oneLine(text: string): string {
  return text.replace(/[\r\n]/g, ' ')
}
