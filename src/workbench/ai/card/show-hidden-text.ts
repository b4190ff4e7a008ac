// Makes a proposed statement read as the server will read it. Characters that turn the direction of writing can
// swap its parts on the screen, and a long gap can push its end out of sight.

export function showHiddenText(text: string): string {
  return text
    .replace(
      DIRECTIONS,
      (character) =>
        `\u27e8U+${character.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}\u27e9`,
    )
    .replace(LONG_GAP, ' \u27e8\u2026\u27e9\n')
}

const DIRECTIONS = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g
// eslint-disable-next-line regexp/no-super-linear-move -- the second half only meets gaps below 200
const LONG_GAP = /\s{200,}|(?:[^\S\n]*\n){6,}/g
