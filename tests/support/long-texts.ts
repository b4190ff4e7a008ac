// Texts of a megabyte, each made of one piece that some expression or loop might follow to the text's end from
// every place where it stands. Whatever reads SQL, cells or the messages of servers must take them in its stride.

/** What people's texts are full of, and what once halted Ketrel. */
const USUAL = [
  ...[' ', '\n', ',', '1', 'a ', "'", '"', '(', ')', '[', '{', '/*', '/**/', '--', 'select '],
  ...["password 'x' ", 'password /**/', 'Key (a)=(', 'invalid input syntax for '],
]

const PIECES = [
  ...[' ', '\n', ',', '1', '0', '1.', 'a', 'a ', 'a.', '-', '\\', '@'],
  ...["'", "''", '"', '`', '$', '$a$', "E'", "\\'", '\\"', "a'b "],
  ...['(', ')', '[', ']', '{', '{"a":', 'f(', ';'],
  ...['/*', '/**/', '--', '-- \n', '#'],
  ...['select ', 'a from ', 'begin ', 'explain (', 'prepare a(', 'x = 1 and ', ':a '],
  ...['password ', "password 'x' ", "password ''", "password \\'", "password='", 'password /*'],
  ...[
    'password /**/',
    'password --',
    '--password\n',
    'identified with ',
    'token:"',
    'eyJ-',
    'a-a.',
  ],
  ...['https://', 'https://a:', 'a@', 'Key (', 'Key (a)=(', 'Failing row contains (', "value '"],
  ...['invalid input syntax for ', 'Cannot parse uuid ', '```sql\n', 'LINE 1: ', ' at line 1'],
]

const MEGABYTE = 1_000_000

/** The text ends with something else, which makes an expression that wants the end try again and again. */
export const longTexts: readonly (readonly [piece: string, text: string])[] = PIECES.map(
  (piece) => [piece, `${piece.repeat(MEGABYTE / piece.length)}\n!x`],
)

/** For every run of the tests; `npm run measure` takes them all. */
export const usualLongTexts = longTexts.filter(([piece]) => USUAL.includes(piece))
