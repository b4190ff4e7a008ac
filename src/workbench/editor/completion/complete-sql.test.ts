/*
 * Checks what is offered at a caret in a SQL text, and in which order, mostly against one small
 * schema. The helper complete turns a marked text into a request, and offers reduces the answer to
 * the texts that would be inserted, in the order of completeSql. Where the typed letters matter,
 * bestMatches ranks that answer as a second step, since completeSql itself does not sort by them.
 * The last tests use thousands of entries to check that the limits do not cut off what is meant.
 */
import { describe, expect, test } from 'vitest'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import { BUILTIN_SNIPPETS } from '../snippets/builtin-snippets'
import { bestMatches } from './best-matches'
import { completeSql, type CompletionRequest } from './complete-sql'

/**
 * The order of the names is the order in which columns are expected back. Quotes keep “Ship To”
 * together as one column, and a path that ends in _2026 becomes a partition of orders.
 */
const tables: Record<string, string> = {
  'public.customers': 'id name email',
  'public.orders': 'id customer_id status total "Ship To"',
  'public.order_items': 'order_id line quantity',
  'audit.events': 'id at',
  'public.orders_2026': 'id customer_id',
}

/**
 * The routines cover the ways to declare rows: TABLE with commas inside quotes and parentheses,
 * OUT and INOUT arguments, and SETOF a table. Two of them must yield no columns: order_lists
 * returns arrays of rows, and the two versions of twice disagree about their column.
 */
const schema = SchemaInfo.parse({
  schemas: [{ name: 'public' }, { name: 'audit' }],
  tables: Object.keys(tables).map((path) => ({
    ...named(path),
    kind: 'table',
    rowCountEstimate: 0,
    partitionOf: path.endsWith('_2026') ? { schema: 'public', name: 'orders' } : null,
  })),
  columns: Object.entries(tables).flatMap(([path, columns]) =>
    (columns.match(/"[^"]+"|\S+/g) ?? []).map((column, index) => ({
      schema: named(path).schema,
      table: named(path).name,
      dataType: 'text',
      name: column.replaceAll('"', ''),
      ordinal: index + 1,
    })),
  ),
  foreignKeys: [
    key('orders.customer_id', 'customers.id'),
    key('order_items.order_id', 'orders.id'),
    key('orders_2026.customer_id', 'customers.id'),
  ],
  routines: [
    ['late_orders', 'n integer', 'x'],
    [
      'totals',
      'a integer',
      'TABLE(id integer, "Sum, net" numeric(8,2), at timestamp with time zone)',
    ],
    ['split', 'a text, OUT head text, INOUT "Rest" text[]', 'record'],
    ['big_orders', '', 'SETOF orders'],
    ['far_events', '', 'SETOF audit.events'],
    ['order_lists', '', 'SETOF orders[]'],
    ['twice', 'a integer', 'TABLE(one integer)'],
    ['twice', 'a text', 'TABLE(two integer)'],
  ].map(([name, args, returns], oid) => ({
    schema: 'public',
    name,
    kind: 'function',
    args,
    returns,
    oid,
  })),
})

function named(path: string) {
  const [schema, name] = path.split('.')
  return { schema, name }
}

/**
 * Both ends are taken to be in the public schema, so a key of audit.events cannot be written this
 * way.
 */
function key(from: string, to: string) {
  const [table, column] = from.split('.')
  const [refTable, refColumn] = to.split('.')
  return { schema: 'public', table, column, refSchema: 'public', refTable, refColumn }
}

/** `|` stands for the caret. */
function complete(marked: string, more: Partial<CompletionRequest> = {}) {
  // The first | is the caret and the only one removed, so a text cannot have the operator ||
  // before its caret. “select o.| from orders o” gives the offset 9.
  const offset = marked.indexOf('|')
  const text = marked.replace('|', '')
  return completeSql({
    text,
    offset,
    engine: 'postgres',
    schema,
    currentSchema: 'public',
    snippets: BUILTIN_SNIPPETS,
    ...more,
  })
}

/**
 * Nothing is filtered by the typed letters here: “c.na|” still offers id, name and email.
 */
const offers = (marked: string, more?: Partial<CompletionRequest>) =>
  complete(marked, more).suggestions.map(({ insert }) => insert)

describe('columns', () => {
  test.each([
    ['select o.| from orders o', 'id customer_id status total "Ship To"'],
    ['select * from orders as o where O.|', 'id customer_id status total "Ship To"'],
    ['select audit.events.| ', 'id at'],
    ['update orders o set total = 1 where o.|', 'id customer_id status total "Ship To"'],
    ['select 1; select c.na| from customers c; select 2', 'id name email'],
    ['select x.| from (select id, count(*) as n from orders group by 1) x', 'id n'],
    [
      'with big as (select o.*, 1 as one from orders o) select b.| from big b',
      'id customer_id status total "Ship To" one',
    ],
    [
      'select * from orders o where exists (select 1 from order_items i where i.order_id = o.|)',
      'id customer_id status total "Ship To"',
    ],
    ['insert into customers (id, |', 'id name email'],
    ['select t.| from totals(1) t', 'id "Sum, net" at'],
    ['select t.| from public.totals(1) with ordinality as t (n)', 'n "Sum, net" at ordinality'],
    ["select split.| from orders, split('a')", 'head "Rest"'],
    ['select b.| from big_orders() b', 'id customer_id status total "Ship To"'],
    ['select f.| from far_events() as f', 'id at'],
    ['select x.| from jsonb_to_record($1) as x (a int, b text)', 'a b'],
    ['select x.| from order_lists() x join twice(1) y on true', ''],
    ['select y.| from order_lists() x join twice(1) y on true', ''],
  ])('%s', (marked, columns) => {
    // An empty string has no match, and the null becomes the empty list that the last two cases
    // expect. In the case with “t (n)”, the alias renames just the first column, so id becomes n
    // and the others keep their names.
    expect(offers(marked)).toEqual(columns.match(/"[^"]+"|\S+/g) ?? [])
  })

  test('of all joined tables, with the table where a name is shared', () => {
    // Both tables have an id, so that name alone gets its table in front. The first eight entries
    // are the five columns of orders and the three of customers; aliases come behind them.
    const offered = offers('select | from orders o join customers c on c.id = o.customer_id')
    expect(offered.slice(0, 8)).toEqual([
      'o.id',
      'customer_id',
      'status',
      'total',
      '"Ship To"',
      'c.id',
      'name',
      'email',
    ])
    expect(offered).toContain('c')
  })

  test('of a union belong to their own half', () => {
    // If customers were in reach too, id would be shared by two tables and could not stand here
    // without a table name.
    expect(offers('select name from customers union select | from audit.events')[0]).toBe('id')
  })

  test('that are not loaded yet are asked for', () => {
    // The table itself is still known, only its columns are gone, so the alias e can be traced to
    // the schema audit.
    const { schemasToLoad } = complete('select e.| from audit.events e', {
      schema: { ...schema, columns: [] },
    })
    expect(schemasToLoad).toEqual(['audit'])
  })
})

describe('tables', () => {
  test.each([
    'select * from |',
    'select * from customers, |',
    'insert into |',
    'update |',
    'delete from |',
    'truncate table |',
    'truncate |',
    'create index on |',
    'create table t (customer_id int references |',
  ])('after %s', (marked) =>
    expect(offers(marked)).toEqual(expect.arrayContaining(['orders', 'audit.events'])),
  )

  // The schema is already written before the caret, so the table is inserted without it.
  test('of a schema', () => expect(offers('select * from audit.|')).toEqual(['events']))

  test('of the schema in view come first, and name it, since the server looks elsewhere', () => {
    const inView = { listedSchema: 'audit' }
    expect(offers('select * from |', inView).slice(0, 2)).toEqual(['audit.events', 'customers'])
    const { suggestions } = complete('select * from ev|', inView)
    // The letters are compared with the name of a suggestion, or its label if it has none, not
    // with the inserted text. That is why “ev” finds an entry that inserts “audit.events”.
    expect(bestMatches(suggestions, 'ev')[0]?.insert).toBe('audit.events')
  })

  test('name their schema where the server looks nowhere, and are found without it', () => {
    const { suggestions } = complete('select * from cust|', { engine: 'mysql', currentSchema: '' })
    expect(bestMatches(suggestions, 'cust')[0]?.insert).toBe('public.customers')
  })

  test('joined over their foreign keys come first, in the case that is written', () => {
    // Foreign keys are followed both ways: orders points to customers, while order_items points to
    // orders.
    expect(offers('select * from orders o join |').slice(0, 2)).toEqual([
      'customers c on c.id = o.customer_id',
      'order_items oi on oi.order_id = o.id',
    ])
    // Behind ON the table is already written, so the condition alone is offered.
    expect(offers('SELECT * FROM orders o JOIN customers c ON |')[0]).toBe('c.id = o.customer_id')
  })

  test('never of a partition, whose rows would pass for all', () => {
    // orders_2026 has its own foreign key to customers, so it could slip in as a join as well as a
    // plain table. Joining all texts into one string searches both.
    expect(offers('select * from customers c join ord|').join()).not.toContain('orders_2026')
  })

  test('named by WITH are offered beside the others', () => {
    expect(offers('with recent as (select 1) select * from |')[0]).toBe('recent')
  })
})

describe('words', () => {
  // The second text must be offered and the third must not. The case of the words follows what is
  // already written, so “sel” brings select and not SELECT. After a cast only types fit, hence
  // numeric but no column.
  test.each([
    ['|', 'SELECT', 'lower'],
    ['sel|', 'select', 'SELECT'],
    ['SELECT * FROM orders |', 'WHERE', 'customer_id'],
    ['select * from orders o |', 'where', 'orders'],
    ['select id, cou| from orders', 'count($0)', 'COUNT'],
    ['select total::|', 'numeric', 'total'],
    ['create table t (id |', 'bigint', 'id'],
    ['select late|', 'late_orders($0)', 'LATE'],
  ])('%s offers %s', (marked, offered, missing) => {
    expect(offers(marked)).toContain(offered)
    expect(offers(marked)).not.toContain(missing)
  })

  // The first four carets stand in a string, a comment or a number. The last two stand where the
  // user makes up a new name, which no list can foresee.
  test.each([
    "select 'it|",
    'select 1 -- so|',
    '/* a |',
    'select 12|',
    'select id as |',
    'with a as (select 1), |',
  ])('nothing within %s', (marked) => expect(offers(marked)).toEqual([]))
})

// The first table already has the alias o, so “ij” can only begin a keyword or a snippet. In the
// other cases one or two letters may be an alias, and then a snippet is offered only if its label
// equals them.
test.each([
  ['select * from orders o ij|', 'ij where'],
  ['select * from orders\nlj|', 'lj'],
  ['select * from orders w|', ''],
])('after a table, %s offers %s', (marked, offered) => {
  const labels = complete(marked).suggestions.map(({ label }) => label)
  const expected = offered.split(' ').filter(Boolean)
  // A single label, or none, must be the whole list. Several are only looked for within it, since
  // the keywords come along.
  expect(labels).toEqual(expected.length > 1 ? expect.arrayContaining(expected) : expected)
})

describe('what Tab writes', () => {
  const first = (marked: string, more?: Partial<CompletionRequest>) => {
    // The start counts in the text without the mark, but also fits the marked text, because the
    // mark never stands before it. For “upd|” the letters run from 0 to 3.
    const { suggestions, start } = complete(marked, more)
    return bestMatches(suggestions, marked.slice(start, marked.indexOf('|')))[0]?.insert
  }

  // Most cases turn on which tables the caret can reach. In an UPDATE, the column to set is
  // written plain, while id in the value becomes c.id because orders has one too. An alias written
  // as C comes back as c, since PostgreSQL reads unquoted names in lower case. The letters “upd”
  // give the snippet at the start of a statement, but the bare keyword after DO, where a whole
  // statement cannot stand.
  test.each([
    ['select * from customers C join orders o on C.id = o.customer_id where na|', 'name'],
    ['select * from customers C join orders o on id| = o.customer_id', 'c.id'],
    ['select * from orders o, customers c where id|', 'o.id'],
    ['select * from (select * from orders where cust|) o', 'customer_id'],
    ['with o as (select * from orders where cust|) select * from orders, o', 'customer_id'],
    ['select * from customers c, lateral (select * from orders where na|) o', 'name'],
    ['select (select na| from orders o) from customers c', 'name'],
    ['insert into customers select id| from audit.events', 'id'],
    ['insert into customers (id) values (1) on conflict (id) do update set na| = 1', 'name'],
    ['select * from customers c join orders o on o.id = na| join audit.events e on true', 'name'],
    ['select * from customers join orders using (i|)', 'id'],
    ['update customers c set na| = 1 from orders o', 'name'],
    ['update customers c set name = id| from orders o', 'c.id'],
    ['select id from customers union select id from orders order by i|', 'id'],
    ['select count(*) as amount from orders order by am|', 'amount'],
    ['select tot| from f(1) as x (total, n)', 'total'],
    ['insert into customers (id) values (1) on conflict (i|)', 'id'],
    ['create unique index by_total on orders using btree (to|) where id > 1', 'total'],
    ['create index on orders (id) where to|', 'total'],
    ['select * from orders array join cust|', 'customer_id'],
    ['alter table orders update to| = 1 where id = 1', 'total'],
    ['from customers select na|', 'name'],
    ['select * from customers c whe|', 'where'],
    ['merge into customers c using orders o on c.id = o.id whe|', 'when'],
    ['select case when true then 1 els| from customers', 'else'],
    ['upd|', BUILTIN_SNIPPETS.find(({ prefix }) => prefix === 'upd')!.body],
    ['insert into customers (id) values (1) on conflict (id) do upd|', 'update'],
    ['select total from orders\nselect na| from customers', 'name'],
    ['with recursive t (depth) as (select 1 union all select dep| from t) select 1', 'depth'],
  ])('%s: %s', (marked, expected) => expect(first(marked)).toBe(expected))

  test.each([
    ['postgres', 'current_user', '"current_user"'],
    ['postgres', 'key', 'key'],
    ['mysql', 'condition', '`condition`'],
    ['mysql', 'read', '`read`'],
    ['sqlite', 'index', '"index"'],
    ['duckdb', 'pivot', '"pivot"'],
    ['clickhouse', 'format', '`format`'],
  ] as const)('on %s the column %s is %s', (engine, name, written) => {
    // The tested name becomes the only column of orders. With “o.” before the caret just columns
    // are offered, so a keyword of the same spelling cannot win.
    const columns = [{ schema: 'public', table: 'orders', name, dataType: 'int', ordinal: 1 }]
    const more = { engine, schema: SchemaInfo.parse({ ...schema, columns }) }
    expect(first(`select o.${name}| from orders o`, more)).toBe(written)
  })
})

test('variables that the text already uses follow a colon, but not a cast', () => {
  // The names come from the whole text, not only from the statement at the caret. The colon being
  // typed is left out of that search.
  expect(offers('select :from_day, :to_day; select :|')).toEqual(['from_day', 'to_day'])
})

test('a quoted name is replaced together with its quotes', () => {
  const marked = 'select o."Shi|" from orders o'
  // The range runs from the opening quote at 9 to behind the closing one at 13. The inserted name
  // brings its own quotes, so a narrower range would double them.
  expect(complete(marked)).toMatchObject({ start: 9, end: 14 })
  expect(offers(marked)).toContain('"Ship To"')
})

test('names are quoted as the engine wants them', () => {
  expect(offers('select o.| from orders o', { engine: 'mysql' })).toContain('`Ship To`')
})

test('of thousands of tables, the one that is meant is not cut off', () => {
  const labels = [...Array.from({ length: 5_000 }, (_, n) => `old_log_${n}`), 'logins', 'log']
  const all = labels.map((label) => ({ label, insert: label, kind: 'table' }) as const)
  // The list is cut to 100 only after ranking, so “log”, the last of 5,002 entries, still comes
  // first as an exact match. “logins” begins with the letters and follows, then the names that
  // merely contain them.
  expect(bestMatches(all, 'Log').slice(0, 3)).toMatchObject(
    ['log', 'logins', 'old_log_0'].map((label) => ({ label })),
  )
})

test('of thousands of schemas with the same tables, the listed one and the one that is typed are found', () => {
  // With two tables each, these make 6,000 tables, more than the 5,000 that likeliestTables
  // returns uncut.
  const names = Array.from({ length: 3_000 }, (_, n) => `tenant_${n}`)
  const table = { kind: 'table', rowCountEstimate: 0 }
  const tables = names.flatMap((schema) => [
    { ...table, schema, name: 'invoices' },
    { ...table, schema, name: 'orders' },
  ])
  const tenants = SchemaInfo.parse({
    schemas: names.map((name) => ({ name })),
    tables,
    columns: [],
  })
  const inserts = (typed: string) => {
    // None of the tables is in public, so the inserted names carry their schema.
    const session = { schema: tenants, currentSchema: 'public', listedSchema: 'tenant_7' }
    const { suggestions } = complete(`select * from ${typed}|`, session)
    return bestMatches(suggestions, typed).map(({ insert }) => insert)
  }
  expect(inserts('inv')[0]).toBe('tenant_7.invoices')
  // No schema begins with “inv”, so tables of other schemas count by their own name, and the first
  // 100 are kept. tenant_8 comes early enough to be among them.
  expect(inserts('inv')).toContain('tenant_8.invoices')
  // This schema is the very last one. Tables whose schema begins with the letters are gathered
  // apart from the rest, so the earlier tenants cannot crowd it out.
  expect(inserts('tenant_2999')).toContain('tenant_2999.orders')
})
