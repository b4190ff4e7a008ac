// Which part of a statement does the server's error mean? Each engine says so in its own way, if at all: by
// line and column, by an arrow under the line, or by quoting the word that it did not understand.

import { placesOfWord } from '../base/places-of-word'
import { readableText } from '../base/readable-text'
import type { TextRange } from '../store/session/workbench-tab'

const ENDS_TOO_SOON = /at end of input|incomplete input|near '' at line/

/** Returns undefined when the message names no place, or could mean several. */
export function errorPlace(statement: string, wholeMessage: string): TextRange | undefined {
  const message = readableText(wholeMessage)
  // A hint names what would be correct, and the context names functions.
  const told = message.split(/\n(?:HINT|CONTEXT): /, 1)[0]!
  const place =
    /\bLINE (\d+), COLUMN (\d+)/.exec(message) ?? // PostgreSQL
    /\(line (\d+), col (\d+)\)/.exec(message) // ClickHouse
  // With a context, the input was that of a function.
  if (!message.includes('\nCONTEXT: ') && ENDS_TOO_SOON.test(message)) {
    const start = statement.search(/(?<![\w$])[\w$]+$|\S$/)
    return start < 0 ? undefined : { start, end: statement.length }
  }
  const quoted = /"([^"\n]+)"/.exec(told)?.[1]
  if (place) {
    const line = offsetOf(statement, Number(place[1]), 1)
    const found = wordAt(statement, line + Number(place[2]) - 1)
    const isShifted = found && quoted && !statement.slice(found.start).startsWith(quoted)
    // The server read values in place of the query variables, which can shift the column.
    return isShifted ? (onlyOccurrence(statement, quoted, line) ?? found) : found
  }

  const pointed = /\bLINE (\d+): (.*)\n( *)\^/.exec(message) // DuckDB, which may shorten the line
  if (pointed) {
    const [, line, text = '', blanks = ''] = pointed
    const before = blanks.length - `LINE ${line}: `.length
    const word = /^[\w$]+|^./.exec(text.slice(before))?.[0]
    const lineStart = offsetOf(statement, Number(line), 1)
    // The arrow counts display widths, which equal characters only as long as the text is plain ASCII.
    const isExact = statement.startsWith(text, lineStart) && /^[ -~]*$/.test(text)
    return isExact
      ? wordAt(statement, lineStart + before)
      : onlyOccurrence(statement, word, lineStart)
  }

  const near = /near '([^]*?)' at line (\d+)/.exec(message) // MySQL quotes all that follows
  if (near) {
    const start = statement.indexOf(near[1]!, offsetOf(statement, Number(near[2]), 1))
    return start < 0 || !near[1] ? undefined : wordAt(statement, start)
  }
  const named = /near "([^"]+)"|no such (?:column|table|function): (\S+)|["'`]([^"'`]+)["'`]/.exec(
    told,
  )
  const name = named?.[1] ?? named?.[2] ?? named?.[3]
  // MySQL names a table with its database, also where the statement does not.
  return onlyOccurrence(statement, name, 0) ?? onlyOccurrence(statement, name?.split('.').at(-1), 0)
}

/** The offset of a line and a column, both counted from 1. */
function offsetOf(text: string, line: number, column: number): number {
  let start = 0
  for (let skipped = 1; skipped < line; skipped++) {
    const end = text.indexOf('\n', start)
    if (end < 0) break
    start = end + 1
  }
  return start + column - 1
}

function wordAt(text: string, start: number): TextRange | undefined {
  const word = /^[\w$\u0080-\uffff]+(?:\.[\w$\u0080-\uffff]+)*|^\S/.exec(
    text.slice(start, start + 200),
  )?.[0]
  return word === undefined ? undefined : { start, end: start + word.length }
}

function onlyOccurrence(
  text: string,
  word: string | undefined,
  from: number,
): TextRange | undefined {
  if (!word) return undefined
  const places = placesOfWord(text.slice(from), word)
  const { value: place, done } = places.next()
  if (done || !places.next().done) return undefined
  return { start: from + place, end: from + place + word.length }
}
