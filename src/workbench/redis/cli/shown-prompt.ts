/** The prompt as far as an audience may know it: without the server that it begins with. */
export function shownPrompt(presenting: boolean, prompt: string): string {
  return presenting ? prompt.replace(/^.*(?=\[\d+\]>$)/, '•••') : prompt
}
