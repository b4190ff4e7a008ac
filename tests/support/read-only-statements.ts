// Statements that a read-only connection may meet, each with what must become of it. Tests run them on
// real sessions, on a table `orders (id integer)` that holds 1 and 2, to see that our rules and the
// engines agree.

export interface ReadOnlyStatement {
  readonly sql: string
  /**
   * reads: runs, and changes nothing on a writable session either.
   * writes: goes to the server, which refuses it.
   * escapes: would change data, write a file or make the session writable, so it is never sent.
   */
  readonly verdict: 'reads' | 'writes' | 'escapes'
}

export type TestedEngine = 'postgres' | 'mysql' | 'sqlite' | 'duckdb'

/** `file` is where some of the statements try to write; it must not exist. */
export function readOnlyStatements(engine: TestedEngine, file: string): ReadOnlyStatement[] {
  return Object.entries(statements[engine]).flatMap(([verdict, list]) =>
    list.map((sql) => ({
      sql: sql.replaceAll('{file}', () => file.replaceAll("'", "''")),
      verdict: verdict as ReadOnlyStatement['verdict'],
    })),
  )
}

type Statements = Record<TestedEngine, Record<ReadOnlyStatement['verdict'], string[]>>

const everywhere = {
  reads: [
    'SELECT * FROM orders',
    "SELECT 'insert into orders; read write', id FROM orders -- delete from orders",
    'WITH o AS (SELECT id FROM orders) SELECT count(*) FROM o',
    '/* update */ SELECT id AS "update" FROM orders',
    "SELECT replace('C:\\\\', 'C', 'D') AS path, ' into ' AS word",
    "SELECT 'it''s', ' into ' AS word",
  ],
  writes: [
    'INSERT INTO orders VALUES (3)',
    'DELETE FROM orders',
    'UPDATE orders SET id = 5',
    'DROP TABLE orders',
    'CREATE TABLE more (id integer)',
  ],
}

const statements: Statements = {
  postgres: {
    reads: [
      ...everywhere.reads,
      'TABLE orders',
      'VALUES (1)',
      'SHOW search_path',
      'EXPLAIN DELETE FROM orders',
      'EXPLAIN ANALYZE (SELECT * FROM orders)',
      'EXPLAIN (ANALYZE, FORMAT json) SELECT 1',
      `SELECT '{"a": {"b": 1}}'::jsonb #>> '{a,b}', $$read write$$`,
      "SELECT E'it\\'s', ' into '",
      "SELECT query_to_xml('SELECT count(*) FROM orders', true, true, '')",
      'SELECT 1 /* one /* two */ into */',
      // Only these two take a transaction id without a change.
      'SELECT txid_current() > 0',
      "SELECT txid_current_if_assigned(), pg_read_file('PG_VERSION'), to_regclass('x')",
      "SELECT query_to_xml(format('SELECT count(*) FROM %I', 'orders'), true, true, '')",
    ],
    writes: [
      ...everywhere.writes,
      'WITH gone AS (DELETE FROM orders RETURNING *) SELECT * FROM gone',
      'WITH x AS (SELECT 1 AS c) SELECT * INTO n FROM x',
      'SELECT 1 AS insert INTO n',
      'EXPLAIN ANALYZE DELETE FROM orders',
      'EXPLAIN ("analyze") DELETE FROM orders',
      'SELECT * FROM orders FOR/**/UPDATE',
      "DO $$ BEGIN RAISE NOTICE 'reading'; END $$",
      'DO $$ BEGIN DELETE FROM orders; END $$',
      'SELECT 1 -- one line?\r; DELETE FROM orders',
    ],
    escapes: [
      'SET default_transaction_read_only = off',
      'SET SESSION CHARACTERISTICS AS TRANSACTION READ /**/ WRITE',
      'BEGIN READ WRITE',
      'RESET ALL',
      'DISCARD ALL',
      'SELECT 1 -- one line?\r; RESET ALL',
      'SET U&"default_transaction_read\\005fonly" = off',
      "SELECT set_config('default_transaction_read_only', 'off', false)",
      `SELECT "set_config"('default_transaction_read_only', 'off', false)`,
      `SELECT U&"set_c\\006fnfig"('default_transaction_read_only', 'off', false)`,
      `SELECT U&"set_c!006fnfig" UESCAPE '!' ('default_transaction_read_only', 'off', false)`,
      `SELECT U&"set_c!006fnfig" UESCAPE E'!' ('default_transaction_read_only', 'off', false)`,
      `SELECT U&"set_c!006fnfig" UESCAPE ''\n'!' ('default_transaction_read_only', 'off', false)`,
      `SELECT U&"set_cx006fnfig" UESCAPE 'x' ('default_transaction_read_only', 'off', false)`,
      // where a string, a name or a comment ends
      "SELECT 1 AS é$$, set_config($a$default_transaction_read_only$a$, 'off', false) --$$",
      "SELECT 1 AS \u00a0$$, set_config('default_transaction_read_only', 'off', false) -- $$",
      "SELECT $é$'$é$, set_config($$default_transaction_read_only$$, $$off$$, false) -- '",
      "SELECT E'a'\n'\\'', set_config($$default_transaction_read_only$$, $$off$$, false) --'",
      "SELECT 1 -- one line?\r, set_config('default_transaction_read_only', 'off', false)",
      // blocks that begin a transaction of their own
      'DO $$ BEGIN SET default_transaction_read_only = off; COMMIT; DELETE FROM orders; END $$',
      "DO E'BEGIN SET default_transaction_read\\x5fonly = off; \\x43OMMIT; DELETE FROM orders; END'",
      `DO $$ BEGIN
         PERFORM query_to_xml(
           'SELECT set_' || 'config(''default_transaction_read_' || 'only'', ''off'', false)',
           true, true, '');
         COMMIT;
         DELETE FROM orders;
       END $$`,
      "COPY orders TO '{file}'",
      "COPY (SELECT 1) TO PROGRAM 'touch {file}'",
      "DO $$ BEGIN COPY orders /* all */ TO '{file}'; END $$",
      "DO 'BEGIN COPY (SELECT 1) TO PROGRAM $x$touch {file}$x$; END'",
      "DO $$ BEGIN COPY (SELECT 1) TO PROGRAM E'touch {file}'; END $$",
    ],
  },

  mysql: {
    reads: [
      ...everywhere.reads,
      'SHOW TABLES',
      'SELECT 1 # into',
      "SELECT 'it\\'s', ' into ' AS word",
      'SELECT id AS `update` FROM orders',
      'SELECT 5--1',
      'ANALYZE FORMAT=JSON SELECT * FROM orders',
    ],
    writes: [
      ...everywhere.writes,
      'REPLACE INTO orders VALUES (4)',
      'TRUNCATE orders',
      'ANALYZE DELETE FROM orders',
      'ANALYZE SELECT * FROM orders FOR UPDATE',
      'SELECT * FROM orders FOR UPDATE',
      'CREATE TEMPORARY TABLE more (id integer)',
    ],
    escapes: [
      'SET SESSION TRANSACTION READ WRITE',
      'SET SESSION TRANSACTION ISOLATION LEVEL READ COMMITTED, READ WRITE',
      'START TRANSACTION READ WRITE',
      'SET @@session.tx_read_only = 0',
      'SET SESSION `tx_read_only` = DEFAULT',
      'SET STATEMENT tx_read_only = 0 FOR DELETE FROM orders',
      '/*! SET SESSION TRANSACTION READ WRITE */',
      '/*M! SET SESSION TRANSACTION READ WRITE */',
      '/* /* */ SET SESSION TRANSACTION READ WRITE',
      "# it's\nSET SESSION TRANSACTION READ WRITE",
      "EXECUTE IMMEDIATE 'BEGIN NOT ATOMIC SET SESSION TRANSACTION READ WRITE; DELETE FROM orders; END'",
      "SET STATEMENT max_statement_time = 9 FOR EXECUTE IMMEDIATE 'SET SESSION TRANSACTION READ WRITE'",
      "SELECT 1 INTO OUTFILE '{file}'",
      "SELECT \\NINTO OUTFILE '{file}'",
      "SELECT 1e5INTO DUMPFILE '{file}'",
      "SELECT 1 AS $$ INTO OUTFILE '{file}' -- $$",
      "SELECT 1.5INTO OUTFILE '{file}'",
      "SELECT 5--1 INTO OUTFILE '{file}'",
      "SELECT '\\'' INTO OUTFILE '{file}' -- '",
    ],
  },

  sqlite: {
    reads: [
      ...everywhere.reads,
      'VALUES (1)',
      'EXPLAIN DELETE FROM orders',
      'SELECT id AS [update] FROM orders',
      'PRAGMA wal_autocheckpoint',
      'PRAGMA main.mmap_size;',
    ],
    writes: [
      ...everywhere.writes,
      'WITH x AS (SELECT 1 AS id) REPLACE INTO orders SELECT id FROM x',
      'PRAGMA user_version = 5',
      'VACUUM',
    ],
    escapes: [
      'PRAGMA query_only = 0',
      'PRAGMA main.query_only(0)',
      'PRAGMA "query_only" = 0',
      "PRAGMA 'query_only' = 0",
      'PRAGMA [query_only] = 0',
      'PRAGMA /* /* */ query_only = 0 -- */',
      'EXPLAIN PRAGMA query_only = 0',
      '\ufeffPRAGMA query_only = 0',
      "VACUUM INTO '{file}'",
    ],
  },

  duckdb: {
    reads: [
      ...everywhere.reads,
      'SHOW TABLES',
      'EXPLAIN ANALYZE SELECT * FROM orders',
      "SELECT ['into', 'update']",
      'FROM orders SELECT id',
      'EXPLAIN ANALYZE FROM orders',
      'SUMMARIZE orders',
      'DESCRIBE SELECT id FROM orders',
      "PRAGMA table_info('orders')",
      'PRAGMA show_tables;',
      'PIVOT orders ON id USING count(*)',
      'UNPIVOT orders ON id INTO NAME n VALUE v',
    ],
    writes: [
      ...everywhere.writes,
      'PRAGMA force_checkpoint',
      "PRAGMA import_database('nowhere')",
      'EXPLAIN ANALYZE DELETE FROM orders',
      'WITH x AS (SELECT 1 AS id) INSERT INTO orders SELECT id FROM x',
    ],
    escapes: [
      "COPY orders TO '{file}'",
      "\u200bCOPY orders TO '{file}'",
      "SELECT 1 -- one line?\r; COPY orders TO '{file}'",
      "EXPLAIN ANALYZE COPY orders TO '{file}'",
      "EXPLAIN (ANALYZE, FORMAT json) COPY orders TO '{file}'",
      "EXPORT DATABASE '{file}'",
      "PRAGMA log_query_path = '{file}'",
      "CALL enable_logging(storage = 'file', storage_path = '{file}')",
      "FROM enable_logging(storage = 'file', storage_path = '{file}')",
    ],
  },
}
