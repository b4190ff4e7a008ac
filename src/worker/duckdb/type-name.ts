// How is a DuckDB type written? In lower case, like those of the other engines, except for the labels and names
// in quotes that it may hold.

export function duckdbTypeName(text: string): string {
  return text.replace(/[^'"]+|'[^']*'|"[^"]*"/g, (part) =>
    /^['"]/.test(part) ? part : part.toLowerCase(),
  )
}
