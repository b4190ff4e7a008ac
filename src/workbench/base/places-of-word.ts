// Where does a word stand in a text, whatever its capitals? The search uses no pattern made of the word,
// which could be too long to compile.

/** `partOfWord` matches any character that must not stand right beside the word. */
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

/** Lower case, with the length unchanged. Only İ would become two characters. */
function fold(text: string): string {
  return text.replaceAll('İ', 'i').toLowerCase()
}
