// Changes lines of a script while it is read. Their numbers, from 1, come in order.

const LINE_FEED = 10

/** Each line is handed over without its line feed, byte for byte as a letter. */
export async function* rewriteLines(
  script: AsyncIterable<Uint8Array>,
  lines: readonly number[],
  rewrite: (line: string) => string,
): AsyncGenerator<Uint8Array> {
  const wanted = [...lines].reverse()
  let number = 1
  let begun = '' // of a wanted line that goes on in the next piece
  for await (const piece of script) {
    let copied = 0
    for (let i = 0; wanted.length > 0 && i < piece.length; number++) {
      const feed = piece.indexOf(LINE_FEED, i)
      const end = feed < 0 ? piece.length : feed
      if (number === wanted.at(-1)) {
        if (i > copied) yield piece.subarray(copied, i)
        begun += Buffer.from(piece.subarray(i, end)).toString('latin1')
        copied = end
        if (feed >= 0) {
          yield Buffer.from(rewrite(begun), 'latin1')
          begun = ''
          wanted.pop()
        }
      }
      if (feed < 0) break
      i = feed + 1
    }
    if (copied < piece.length) yield piece.subarray(copied)
  }
  if (begun !== '') yield Buffer.from(rewrite(begun), 'latin1')
}
