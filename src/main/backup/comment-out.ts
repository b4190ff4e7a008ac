// Turns lines of a script into comments while it is read. Their numbers, from 1, come in order.

const LINE_FEED = 10
const DASH = 45

/** The lines keep their numbers and their length, so that psql's messages still name the right ones. */
export async function* commentOut(
  script: AsyncIterable<Uint8Array>,
  lines: readonly number[],
): AsyncGenerator<Uint8Array> {
  const wanted = [...lines].reverse()
  let line = 1
  let dashes = 0 // a piece may end between the two
  for await (const piece of script) {
    let i = 0
    while (wanted.length > 0 && i < piece.length) {
      if (line === wanted.at(-1)) {
        piece[i++] = DASH
        if (++dashes < 2) continue
        dashes = 0
        wanted.pop()
      }
      const end = piece.indexOf(LINE_FEED, i)
      if (end < 0) break
      i = end + 1
      line++
    }
    yield piece
  }
}
