// Whatever tables and columns are called, the code that is made of them has to be code.

import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import ts from 'typescript'
import { describe, expect, test } from 'vitest'
import { withSqlEngine } from '../../../../tests/support/sql-engines'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { pascal } from './code-names'
import { generateCode, type CodeTarget } from './generate-code'
import { tsType } from './type-maps'

/**
 * Without a rule the column is nullable. 'required' makes it NOT NULL, and 'key' makes it NOT NULL
 * and part of the primary key.
 */
type Column = [name: string, dataType: string, rule?: 'key' | 'required']

/**
 * Builds the least that the generator needs, with everything in the schema public. Ordinals count
 * from 1 in the order of the list, which is the order that columnsByRelation restores. An empty
 * list gives a table without columns.
 */
function schemaOf(tables: Record<string, Column[]>): SchemaInfo {
  // Object keys keep the order in which they were written, unless they look like whole numbers.
  // The tests below pick tables by position and rely on this.
  const names = Object.keys(tables)
  const columns = names.flatMap((table) =>
    tables[table]!.map(([name, dataType, rule], at) => ({
      schema: 'public',
      table,
      name,
      dataType,
      ordinal: at + 1,
      hasDefault: false,
      isPrimaryKey: rule === 'key',
      isNullable: rule === undefined,
    })),
  )
  return {
    schemas: [{ name: 'public' }],
    tables: names.map((name) => ({
      schema: 'public',
      name,
      kind: 'table',
      rowCountEstimate: null,
    })),
    columns,
    foreignKeys: [],
    routines: [],
    sequences: [],
    types: [],
    extensions: [],
  }
}

/**
 * Passes no engine, so the SQL expected below is that of the default dialect.
 */
const code = (target: CodeTarget, schema: SchemaInfo) => generateCode(target, schema, schema.tables)

/**
 * One column for each rule: key, required and nullable.
 */
const orders = schemaOf({
  user_orders: [
    ['id', 'bigint', 'key'],
    ['placed', 'timestamp with time zone', 'required'],
    ['note', 'character varying(20)'],
  ],
})

// The whole text is compared, so spaces and line ends count too. The length in character
// varying(20) stays in the SQL but is dropped where the type becomes a string.
test.each<[CodeTarget, string]>([
  [
    'ts',
    'export interface UserOrders {\n  id: number;\n  placed: Date;\n  note: string | null;\n}',
  ],
  [
    'prisma',
    'model UserOrders {\n  id BigInt @id\n  placed DateTime\n  note String?\n  @@map("user_orders")\n}',
  ],
  [
    'sql',
    `CREATE TABLE "public"."user_orders" (
  "id" bigint NOT NULL,
  "placed" timestamp with time zone NOT NULL,
  "note" character varying(20),
  PRIMARY KEY ("id")
);`,
  ],
])('%s', (target, expected) => expect(code(target, orders)).toBe(expected))

// In a__b the first underscore is taken as the separator and the second as the character to raise,
// which leaves it as it is. The b then has no separator before it and stays small, hence A_b. The
// leading underscore of _private is likewise the character raised at the start.
test.each([
  ['user_accounts', 'UserAccounts'],
  ['order-items', 'OrderItems'],
  ['ORDERS_2024', 'ORDERS2024'],
  ['_private', '_private'],
  ['a__b', 'A_b'],
])('%s becomes the type %s', (table, type) => expect(pascal(table)).toBe(type))

test.each([
  [
    'number',
    'uint64|Nullable(Int32)|smallint|bigserial|integer[]|numeric(8,2)|Decimal64(2)|float4',
  ],
  ['string', 'interval|point|geometry(Point,4326)|int4range|daterange|appointment_status'],
  ['string', `enum('paint','date')|"my int"|IntervalDay|character varying(20)|uuid`],
  ['Date', 'timestamptz|date|DateTime64(3)|timestamp(3) without time zone'],
  ['boolean', 'boolean|bool'],
  ['unknown', 'jsonb|json'],
])('these are of the type %s: %s', (expected, types) => {
  // The type stands on both sides of the comparison only so that a failure tells which one of the
  // list was wrong.
  for (const type of types.split('|')) expect([type, tsType(type)]).toEqual([type, expected])
})

describe('names that are no identifiers', () => {
  // Each name sets a trap: order-id and order_id become the same identifier, 2nd starts with a
  // digit, class and True are Python keywords, metadata and int are taken inside a model, and
  // others hold quotes, a backslash or a letter outside ASCII. The first table has a key of two
  // columns, the second has no columns.
  const odd = schemaOf({
    [`2024 "odd" table's`]: [
      ['id', 'integer', 'key'],
      ['line', 'integer', 'key'],
      ...[
        'order-id',
        'order_id',
        `say "it's"`,
        '2nd',
        'class',
        'metadata',
        'int',
        'größe',
        'a\\b',
      ].map((name): Column => [name, 'integer']),
      ['day', 'date', 'required'],
    ],
    none: [],
    True: [['id', 'uuid', 'key']],
  })

  test.each<CodeTarget>(['ts', 'zod', 'drizzle'])('%s compiles', (target) => {
    // The compiler's messages are compared with an empty list, so a failure prints them.
    expect(typeErrors(code(target, odd))).toEqual([])
  })

  test('Drizzle has one primary key for each table', () => {
    // The text before the first export is the header, which slice drops. The pieces left follow
    // the order of the tables, and the one without columns is skipped.
    const [long, , short] = code('drizzle', odd)
      .split(/^export const /m)
      .slice(1)
    expect(long).toContain(
      `}, (table) => [primaryKey({ columns: [table['id'], table['line']] })]);`,
    )
    // With two key columns, a call on each would declare two primary keys, so the key may stand
    // only in the list below the columns.
    expect(long).not.toContain('.primaryKey()')
    expect(short).toContain(`  id: uuid('id').primaryKey().notNull(),\n});`)
  })

  test('SQLAlchemy models run', () => {
    // There is no expect, because execFileSync throws when Python exits with an error. The stub
    // has to come first, so that the imports of the generated code find its modules.
    execFileSync('python3', ['-c', `${SQLALCHEMY}\n${code('sqlalchemy', odd)}\n`])
  })

  test('the tables are made as they were', async () => {
    const [table, ...others] = odd.tables
    // Leaves out the table without columns: its empty body is a blank line, and the split at blank
    // lines below would cut that statement in two.
    const sql = generateCode('sql', odd, [table!, others[1]!])
    await withSqlEngine('postgres', async (run) => {
      for (const statement of sql.split('\n\n')) await run(statement)
      // Asks for the names in the order of the columns, without the system columns, whose attnum
      // is below 1. The default [] keeps the destructuring from failing when no row comes back.
      const [[names] = []] = await run(
        `SELECT array_agg(attname::text ORDER BY attnum) FROM pg_attribute
         WHERE attrelid = format('%I', $1::text)::regclass AND attnum > 0`,
        [table!.name],
      )
      const columns = odd.columns.filter((column) => column.table === table!.name)
      expect(names).toEqual(columns.map(({ name }) => name))
    })
  })

  test('MySQL takes the script for its own tables', async () => {
    await withSqlEngine('mysql', async (run, schema) => {
      // Table and columns both move to the schema of the test database. If only one did, their
      // keys would differ and the table would come out without columns.
      const [table] = odd.tables
      const tables = [{ ...table!, schema }]
      const columns = odd.columns
        .filter((column) => column.table === table!.name)
        .map((column) => ({ ...column, schema, dataType: 'int' }))
      await run(generateCode('sql', { ...odd, tables, columns }, tables, 'mysql'))
      // Reading from the table proves that it exists under its exact name. The single row with 0
      // is the count of an empty table.
      expect(await run(`SELECT count(*) FROM \`${table!.name.replaceAll('`', '``')}\``)).toEqual([
        [0],
      ])
    })
  })

  test('Prisma gets names of its own, and the real ones beside them', () => {
    const model = code('prisma', odd)
    // order-id comes first and takes order_id. The column really called order_id then has to
    // become order_id_2, and so needs a map as well.
    expect(model).toContain('  order_id Int? @map("order-id")\n  order_id_2 Int? @map("order_id")')
    expect(model).toContain('  @@id([id, line])\n  @@map("2024 \\"odd\\" table\'s")')
    // Takes the first word of each line indented by two spaces. Lines that start with @@ are
    // passed over, as they are no fields.
    const fields = [...model.matchAll(/^ {2}([^@\s]+)/gm)].map(([, field]) => field!)
    expect(fields.filter((field) => !/^[A-Za-z]\w*$/.test(field))).toEqual([])
  })
})

// Stands in for the library, which is not installed, with only the names that the models use.
const SQLALCHEMY = `
import sys, types
for name in ['sqlalchemy', 'sqlalchemy.orm']:
    module = sys.modules[name] = types.ModuleType(name)
    for word in 'String Integer Boolean DateTime Numeric JSON DeclarativeBase'.split():
        setattr(module, word, type(word, (), {}))
    module.Mapped = list
    module.mapped_column = lambda *types, **options: None`

/**
 * Declares just what the generated code uses. The columns given to the callback keep their own
 * keys, so a key column that names no property is a type error, and so is an empty key.
 */
const DRIZZLE = `declare module 'drizzle-orm/pg-core' {
  interface Column { primaryKey(): Column; notNull(): Column }
  export function primaryKey(key: { columns: [Column, ...Column[]] }): object
  type Make = (name: string) => Column
  export const text: Make, integer: Make, boolean: Make, timestamp: Make, numeric: Make, uuid: Make
  export const jsonb: Make, varchar: Make
  export function pgTable<Columns extends Record<string, Column>>(
    name: string, columns: Columns, more?: (table: Columns) => object[]): object
}`

/**
 * Type-checks the text without writing it to disk. Both paths lie in this folder, so that imports
 * such as zod are looked up as they would be for a real file here.
 */
function typeErrors(text: string): string[] {
  const files = new Map([
    [join(import.meta.dirname, 'made.ts'), text],
    [join(import.meta.dirname, 'drizzle.d.ts'), DRIZZLE],
  ])
  const options: ts.CompilerOptions = {
    strict: true,
    noEmit: true,
    skipLibCheck: true,
    types: [],
    target: ts.ScriptTarget.ES2022,
    module: ts.ModuleKind.ESNext,
    moduleResolution: ts.ModuleResolutionKind.Bundler,
  }
  const host = ts.createCompilerHost(options)
  // The original functions are taken before they are replaced, since the replacements fall back on
  // them for files on disk, such as the standard library.
  const { getSourceFile, fileExists } = host
  host.getSourceFile = (name, version) => {
    const made = files.get(name)
    return made === undefined
      ? getSourceFile(name, version)
      : ts.createSourceFile(name, made, version)
  }
  host.fileExists = (name) => files.has(name) || fileExists(name)
  // Both files are roots. Nothing imports the declarations by path, so the compiler would not find
  // them otherwise.
  const program = ts.createProgram([...files.keys()], options, host)
  return ts
    .getPreEmitDiagnostics(program)
    .map(({ messageText }) => ts.flattenDiagnosticMessageText(messageText, '\n'))
}
