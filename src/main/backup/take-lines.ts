// Cuts a program's output, which arrives in pieces, into whole lines. Empty ones are dropped.

export function takeLines(pending: string, chunk: string): { lines: string[]; rest: string } {
  // A line feed in the next piece may belong to a carriage return at the end of this one; that leaves an
  // empty line, which nobody sees.
  const lines = chunk.split(/\r\n|\n|\r/)
  lines[0] = pending + lines[0]! // searched once only: a line may have megabytes
  const rest = lines.pop()!
  return { lines: lines.filter((line) => line !== ''), rest }
}
