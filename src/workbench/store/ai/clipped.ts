/** The text, or as much of its beginning as a model is to read. */
export function clipped(text: string, mostCharacters: number): string {
  return text.length > mostCharacters ? `${text.slice(0, mostCharacters)}\n-- … truncated` : text
}
