// Does a piece of a server's answer stand in a text that may leave anyway, such as the user's own statement? Then it
// tells the reader nothing new.

/** Returns a function that says whether a piece of another text stands in the released ones. */
export function searchReleased(
  released: readonly (string | undefined)[],
): (piece: string) => boolean {
  const text = comparable(released.join('\n'))
  const inside = `${text}\n${text.replaceAll("''", "'")}`
  const words = new Set(text.match(/[\p{L}\p{N}_$]+/gu))
  return (piece) => {
    const wanted = comparable(piece).replace(/^\.{3}|\.{3}$/g, '')
    if (/^[\p{L}\p{N}_$]+(?:\.[\p{L}\p{N}_$]+)*$/u.test(wanted)) {
      return wanted.split('.').every((name) => words.has(name))
    }
    if (!/[\p{L}\p{N}]/u.test(wanted)) return true
    for (let at = inside.indexOf(wanted); at >= 0; at = inside.indexOf(wanted, at + 1)) {
      const isPart = /[\p{L}\p{N}_]{2}/u
      const end = at + wanted.length
      const isWhole =
        !isPart.test(inside.slice(at - 1, at + 1)) && !isPart.test(inside.slice(end - 1, end + 1))
      if (isWhole || wanted.length > LONG) return true // a long piece of the statement may be cut anywhere
    }
    return false
  }
}

const LONG = 20

function comparable(text: string): string {
  return text.toLowerCase().replace(/\s+/g, ' ').trim()
}
