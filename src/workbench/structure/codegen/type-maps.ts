// What a column type is in each kind of code. The first kind of word that stands in the type's text decides.
// Only whole words count: "interval" and a type of the user's named "appointment" are no "int".

type TypeMap = readonly (readonly [words: RegExp, type: string])[]

const mapped =
  (map: TypeMap, otherwise: string) =>
  (type: string): string => {
    const words = type.replace(QUOTED, '').toLowerCase()
    return map.find(([pattern]) => pattern.test(words))?.[1] ?? otherwise
  }

const QUOTED = /'[^']*'|"[^"]*"/g // the values of an enum, and types of the user's

const INTEGER = /\b(?:u?(?:tiny|small|medium|big|huge)?int(?:eger|\d+)?|(?:big|small)?serial\d?)\b/
const EXACT = /\b(?:numeric|decimal\d*)\b/
const FLOAT = /\b(?:b?float\d*|double|real)\b/
const BOOLEAN = /\bbool(?:ean)?\b/
const JSON_TEXT = /\bjsonb?\b/
const TIMESTAMP = /\btimestamp(?:tz|_\w+)?\b/
const DAY = /\b(?:date|datetime)\d*\b/
const TIME = /\btime(?:tz|\d+)?\b/
const UUID = /\buuid\b/

export const tsType = mapped(
  [
    [INTEGER, 'number'],
    [EXACT, 'number'],
    [FLOAT, 'number'],
    [BOOLEAN, 'boolean'],
    [JSON_TEXT, 'unknown'],
    [TIMESTAMP, 'Date'],
    [DAY, 'Date'],
    [TIME, 'Date'],
  ],
  'string',
)

export const zodType = mapped(
  [
    [INTEGER, 'z.number()'],
    [EXACT, 'z.number()'],
    [FLOAT, 'z.number()'],
    [BOOLEAN, 'z.boolean()'],
    [JSON_TEXT, 'z.unknown()'],
    [TIMESTAMP, 'z.coerce.date()'],
    [DAY, 'z.coerce.date()'],
    [TIME, 'z.coerce.date()'],
    [UUID, 'z.string().uuid()'],
  ],
  'z.string()',
)

export const prismaType = mapped(
  [
    [/\bu?bigint\b/, 'BigInt'],
    [INTEGER, 'Int'],
    [EXACT, 'Decimal'],
    [FLOAT, 'Float'],
    [BOOLEAN, 'Boolean'],
    [JSON_TEXT, 'Json'],
    [TIMESTAMP, 'DateTime'],
    [DAY, 'DateTime'],
  ],
  'String',
)

export const drizzleType = mapped(
  [
    [UUID, 'uuid'],
    [/\bvarchar\b/, 'varchar'],
    [INTEGER, 'integer'],
    [EXACT, 'numeric'],
    [BOOLEAN, 'boolean'],
    [/\bjsonb\b/, 'jsonb'],
    [TIMESTAMP, 'timestamp'],
  ],
  'text',
)

export const sqlAlchemyType = mapped(
  [
    [INTEGER, 'Integer'],
    [EXACT, 'Numeric'],
    [FLOAT, 'Numeric'],
    [BOOLEAN, 'Boolean'],
    [JSON_TEXT, 'JSON'],
    [TIMESTAMP, 'DateTime'],
  ],
  'String',
)

export const pythonType = mapped(
  [
    [INTEGER, 'int'],
    [EXACT, 'float'],
    [FLOAT, 'float'],
    [BOOLEAN, 'bool'],
    [TIMESTAMP, 'datetime'],
    [DAY, 'datetime'],
  ],
  'str',
)
