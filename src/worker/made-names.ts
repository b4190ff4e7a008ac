// What is a table or column called that somebody named in other letters? SQLite and DuckDB ignore the case of names
// and keep in a key or trigger what was typed, while everybody else compares names letter by letter.

/** Finds the name as it was made, for one in any case; one that is not there stays as it is. */
export function madeNames(names: Iterable<string>): (typed: string) => string {
  const made = new Map([...names].map((name) => [folded(name), name]))
  return (typed) => made.get(folded(typed)) ?? typed
}

/** Only these letters have a case there. */
function folded(name: string): string {
  return name.replace(/[A-Z]/g, (letter) => letter.toLowerCase())
}
