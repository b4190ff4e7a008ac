// Where does a word stand in a text, in capitals or not? It is searched as it is: a pattern made of it could
// be too long to compile.

/** `partOfWord` is what may not stand beside it: one character. */
export function* placesOfWord(text: string, word: string, partOfWord = /[\w$]/): Generator<number> {
  const folded = fold(text)
  const searched = fold(word)
  if (searched === '') return
  for (let at = folded.indexOf(searched); at >= 0;) {
    const end = at + searched.length
    const isWhole = !partOfWord.test(text.charAt(at - 1)) && !partOfWord.test(text.charAt(end))
    if (isWhole) yield at
    at = folded.indexOf(searched, isWhole ? end : at + 1)
  }
}

/** In lower case and of the same length. Only İ would become two characters. */
function fold(text: string): string {
  return text.replaceAll('İ', 'i').toLowerCase()
}
