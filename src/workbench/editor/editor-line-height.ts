export function editorLineHeight(fontSize: number): number {
  return Math.round((fontSize * 20) / 13)
}
