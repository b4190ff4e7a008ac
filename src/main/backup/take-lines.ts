// Cuts a program's output, which arrives in pieces, into whole lines. Empty ones are dropped.

export function takeLines(pending: string, chunk: string): { lines: string[]; rest: string } {
  // A line feed in the next piece may belong to a carriage return at the end of this one; that leaves an
  // empty line, which nobody sees.
  const lines = (pending + chunk).split(/\r\n|\n|\r/)
  const rest = lines.pop()!
  return { lines: lines.filter((line) => line !== ''), rest }
}
