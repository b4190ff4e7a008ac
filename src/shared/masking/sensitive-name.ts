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
    (words.length === 1 && !OTHER_MEANING.test(first)
      ? SUBSTRINGS.find(([part]) => first.includes(part))?.[1]
      : undefined)
  const isAboutIt =
    words.length > 1 &&
    (first === 'is' || first === 'has' || (NOT_THE_VALUE.has(last) && !WORDS.has(last)))
  return isAboutIt ? undefined : kind
}

/**
 * Whether a number under this name counts several, as in `prompt_tokens` or `phones_sold`. One in `home_phones` may be
 * what it is called.
 */
export function namesMany(name: string): boolean {
  return wordsOf(name).some((word, index, { length }) => {
    const one = word.replace(/(?<=ss)es$|s$/, '')
    if (one === word || !WORDS.has(word) || !WORDS.has(one)) return false
    return index < length - 1 || /^(?:email|secret|address)$/.test(WORDS.get(word)!)
  })
}

/** Whether a text is the name of a secret, as in a table of settings: smtp_password | hunter2. */
export function namesSecret(text: string): boolean {
  const kind = /\s/.test(text) ? undefined : sensitiveKindByName(text)
  return kind === 'password' || kind === 'secret'
}

/** Whether such a table may have the values in a column of this name. */
export function holdsValue(column: string): boolean {
  const words = wordsOf(column)
  const last = words.at(-1) ?? ''
  if (/^(?:setting|contents?|data|payload)$/.test(last)) return true
  return words.some((word) => /^val(?:ue)?s?$/.test(word)) && !NOT_THE_VALUE.has(last)
}

/** Whether it may name the value beside it in a column of this name. */
export function holdsName(column: string): boolean {
  return NAMES_VALUE.test(wordsOf(column).at(-1) ?? '')
}

const NAMES_VALUE =
  /^(?:name|key|option|setting|property|parameter|param|variable|var|field|attribute|id|code|identifier)$/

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
  [/\block data\b/, 'secret'], // the key of the row that MySQL has locked
  [/\b(?:dates? of birth|birth dates?)\b/, 'dob'],
  [/\b(?:api|access|auth|private|secret|refresh|signing|encryption) keys?\b/, 'secret'],
  [/\b(?:credit|debit|payment) cards?\b/, 'card'],
  [/\bip addr(?:ess(?:es)?)?\b/, 'ip'],
  [/\bphone numbers?\b/, 'phone'],
]

const WORDS = new Map<string, SensitiveKind>([
  ...wordsFor('email', 'email emails mail mails'),
  ...wordsFor('phone', 'phone phones mobile mobiles msisdn telephone telephones tel'),
  ...wordsFor('ssn', 'ssn ssns nin'),
  ...wordsFor('password', 'password passwords passwd pwd pwds passcode passcodes passphrase pass'),
  ...wordsFor(
    'secret',
    'token tokens secret secrets apikey apikeys jwt jwts bearer credential credentials cookie cookies salt salts',
  ),
  ...wordsFor('card', 'card cc pan cvv cvc'),
  ...wordsFor('iban', 'iban ibans'),
  ...wordsFor('address', 'address addresses addr street streets'),
  ...wordsFor('dob', 'dob birthday birthdays birthdate birthdates'),
  ...wordsFor('ip', 'ip ips ipv4 ipv6 ipaddr ipaddress'),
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
  ['privatekey', 'secret'],
  ['creditcard', 'card'],
  ['cardnumber', 'card'],
  ['socialsecurity', 'ssn'],
  ['birthdate', 'dob'],
  ['dateofbirth', 'dob'],
  ['ipaddress', 'ip'],
]

const OTHER_MEANING = /^(?:(?:micro|head|ear|mega|saxo|smart|meta)phones?|phonetic.*|secretar.*)$/

// A name that ends in one of these tells something about the value, and not the value.
const NOT_THE_VALUE = new Set(
  (
    'count type kind status state enabled flag at on verified confirmed sent length len id ids uuid ' +
    'format required valid is has rate model brand provider version policy limit level cost total subject template ' +
    'server country changed opens clicks views sessions calls'
  ).split(' '),
)
