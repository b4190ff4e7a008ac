// What a column type is in each kind of code. The first word that the type's text contains decides.

type TypeMap = readonly (readonly [words: RegExp, type: string])[]

const mapped =
  (map: TypeMap, otherwise: string) =>
  (type: string): string =>
    map.find(([words]) => words.test(type.toLowerCase()))?.[1] ?? otherwise

const NUMBER = /int|serial|numeric|decimal|float|double|real/

export const tsType = mapped(
  [
    [NUMBER, 'number'],
    [/bool/, 'boolean'],
    [/json/, 'unknown'],
    [/date|time/, 'Date'],
  ],
  'string',
)

export const zodType = mapped(
  [
    [NUMBER, 'z.number()'],
    [/bool/, 'z.boolean()'],
    [/json/, 'z.unknown()'],
    [/date|time/, 'z.coerce.date()'],
    [/uuid/, 'z.string().uuid()'],
  ],
  'z.string()',
)

export const prismaType = mapped(
  [
    [/uuid/, 'String'],
    [/bigint/, 'BigInt'],
    [/int|serial/, 'Int'],
    [/numeric|decimal/, 'Decimal'],
    [/float|double|real/, 'Float'],
    [/bool/, 'Boolean'],
    [/json/, 'Json'],
    [/timestamp|date/, 'DateTime'],
  ],
  'String',
)

export const drizzleType = mapped(
  [
    [/uuid/, 'uuid'],
    [/varchar/, 'varchar'],
    [/text|char/, 'text'],
    [/int|serial/, 'integer'],
    [/numeric|decimal/, 'numeric'],
    [/bool/, 'boolean'],
    [/jsonb/, 'jsonb'],
    [/timestamp/, 'timestamp'],
  ],
  'text',
)

export const sqlAlchemyType = mapped(
  [
    [/int|serial/, 'Integer'],
    [/numeric|decimal|float|double|real/, 'Numeric'],
    [/bool/, 'Boolean'],
    [/json/, 'JSON'],
    [/timestamp/, 'DateTime'],
  ],
  'String',
)

export const pythonType = mapped(
  [
    [/int|serial/, 'int'],
    [/numeric|decimal|float|double|real/, 'float'],
    [/bool/, 'bool'],
    [/timestamp|date/, 'datetime'],
  ],
  'str',
)
