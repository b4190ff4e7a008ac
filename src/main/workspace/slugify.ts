const LONGEST = 60

/**
 * A file name that every system takes, without its ending. Letters of every script stay, and so do the marks that
 * other scripts than ours spell words with.
 */
export function slugify(text: string): string {
  const plain = text.normalize('NFKD').replace(ACCENTED, '$1').toLowerCase().normalize('NFC')
  const words = plain.replace(/[^\p{L}\p{M}\p{N}]+/gu, '-').replace(/^-|-$/g, '')
  return words.slice(0, LONGEST).replace(HALF_LETTER, '') || 'query'
}

const ACCENTED = /(\p{Script=Latin})\p{M}+/gu
const HALF_LETTER = /[\uD800-\uDBFF]$/
