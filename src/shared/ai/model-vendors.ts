// Who makes a model? Its id says so before the slash: "anthropic/claude-sonnet".

/** The names of the main ones by their ids, in the order in which they are offered. */
export const MAIN_VENDORS: ReadonlyMap<string, string> = new Map([
  ['anthropic', 'Anthropic'],
  ['openai', 'OpenAI'],
  ['google', 'Google'],
  ['x-ai', 'xAI'],
  ['meta-llama', 'Meta'],
  ['mistralai', 'Mistral'],
  ['deepseek', 'DeepSeek'],
  ['qwen', 'Qwen'],
])

/** Returns the vendor that a model's id names; empty for an id without one. */
export function vendorOfId(id: string): string {
  const vendor = id.slice(0, Math.max(0, id.indexOf('/'))).replace(/^~/, '')
  return vendor === 'meta' ? 'meta-llama' : vendor
}

/** `publishedName` is what the provider calls a vendor that is not one of the main ones. */
export function vendorName(vendor: string, publishedName = ''): string {
  return MAIN_VENDORS.get(vendor) ?? (publishedName || vendor || 'Other')
}
