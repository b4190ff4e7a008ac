// Puts a text changed elsewhere into the editor as one edit that can be undone, and only where it differs,
// so that carets, folds and the scroll position stay.

import type { monaco } from './monaco'

export function replaceText(model: monaco.editor.ITextModel, given: string): void {
  const before = model.getValue()
  const text = given.replace(/\r\n|\r|\n/g, model.getEOL()) // a text in the editor has one kind of line end
  if (text === before) return
  const shorter = Math.min(before.length, text.length)
  let start = 0
  while (start < shorter && before.charCodeAt(start) === text.charCodeAt(start)) start++
  let kept = 0 // at the end
  while (
    kept < shorter - start &&
    before.charCodeAt(before.length - 1 - kept) === text.charCodeAt(text.length - 1 - kept)
  ) {
    kept++
  }
  const from = model.getPositionAt(start)
  const to = model.getPositionAt(before.length - kept)
  const range = {
    ...{ startLineNumber: from.lineNumber, startColumn: from.column },
    ...{ endLineNumber: to.lineNumber, endColumn: to.column },
  }
  model.pushStackElement()
  model.pushEditOperations([], [{ range, text: text.slice(start, text.length - kept) }], () => null)
  model.pushStackElement()
}
