// What does the name of a column say about its values? Names are read word by word, so that
// `credit_card_type` and `email_verified` stay readable and `password_hash` does not.

export type SensitiveKind =
  | 'email'
  | 'phone'
  | 'ssn'
  | 'password'
  | 'secret'
  | 'card'
  | 'iban'
  | 'address'
  | 'dob'
  | 'ip'
  | 'custom' // marked by the user, while the name suggests no kind

export function sensitiveKindByName(name: string): SensitiveKind | undefined {
  const words = wordsOf(name)
  const [first, last] = [words[0], words.at(-1)]
  if (first === undefined || last === undefined) return undefined
  const text = words.join(' ')
  const kind =
    PHRASES.find(([phrase]) => phrase.test(text))?.[1] ??
    WORDS.get(words.find((word) => WORDS.has(word)) ?? '') ??
    (words.length === 1 ? SUBSTRINGS.find(([part]) => first.includes(part))?.[1] : undefined)
  const isAboutIt =
    words.length > 1 &&
    (first === 'is' || first === 'has' || (NOT_THE_VALUE.has(last) && !WORDS.has(last)))
  return isAboutIt ? undefined : kind
}

/** `userEmail` and `APIKey` are two words each. */
function wordsOf(name: string): string[] {
  return name
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/([A-Z])([A-Z][a-z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^a-z\d]+/)
    .filter((word) => word !== '')
}

const PHRASES: readonly (readonly [RegExp, SensitiveKind])[] = [
  [/\bsocial security\b/, 'ssn'],
  [/\bauthentication string\b/, 'password'], // of MySQL's accounts
  [/\b(?:date of birth|birth date)\b/, 'dob'],
  [/\b(?:api|access|auth|private|secret|refresh) key\b/, 'secret'],
  [/\b(?:credit|debit|payment) card\b/, 'card'],
  [/\bip addr(?:ess)?\b/, 'ip'],
  [/\bphone number\b/, 'phone'],
]

const WORDS = new Map<string, SensitiveKind>([
  ...wordsFor('email', 'email emails mail'),
  ...wordsFor('phone', 'phone phones mobile msisdn telephone tel'),
  ...wordsFor('ssn', 'ssn nin'),
  ...wordsFor('password', 'password passwd pwd passcode pass'),
  ...wordsFor(
    'secret',
    'token tokens secret secrets apikey jwt bearer credential credentials cookie salt',
  ),
  ...wordsFor('card', 'card cc pan cvv cvc'),
  ...wordsFor('iban', 'iban'),
  ...wordsFor('address', 'address addr street'),
  ...wordsFor('dob', 'dob birthday birthdate'),
  ...wordsFor('ip', 'ip ipv4 ipv6 ipaddr ipaddress'),
])

function wordsFor(kind: SensitiveKind, words: string): [string, SensitiveKind][] {
  return words.split(' ').map((word) => [word, kind])
}

// For names written as one word.
const SUBSTRINGS: readonly (readonly [string, SensitiveKind])[] = [
  ['email', 'email'],
  ['phone', 'phone'],
  ['password', 'password'],
  ['passwd', 'password'],
  ['secret', 'secret'],
  ['apikey', 'secret'],
  ['creditcard', 'card'],
  ['cardnumber', 'card'],
  ['socialsecurity', 'ssn'],
  ['birthdate', 'dob'],
  ['dateofbirth', 'dob'],
  ['ipaddress', 'ip'],
]

// A name that ends in one of these tells something about the value, and not the value.
const NOT_THE_VALUE = new Set(
  (
    'count type kind status state enabled flag at on verified confirmed sent length len id ids uuid ' +
    'format required valid is has'
  ).split(' '),
)
