/** Returns the prompt, in presentation mode without the server that it begins with. */
export function shownPrompt(presenting: boolean, prompt: string): string {
  return presenting ? prompt.replace(/^.*(?=\[\d+\]>$)/, '•••') : prompt
}
