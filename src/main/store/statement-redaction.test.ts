/*
 * Teaches a fresh redaction the columns of a few tables, then checks which one-letter texts of a
 * statement are left after redaction.
 */
import { expect, test } from 'vitest'
import { SchemaColumn } from '../../shared/schema/schema-info'
import { createStatementRedaction } from './statement-redaction'

/**
 * Ordinals have gaps (1, 3, 5) and the list is reversed, so values can be matched to columns only
 * by sorting on the ordinal, not by its number or the place in the list.
 */
const columns = (schema: string, table: string, names: string) =>
  names
    .split(' ')
    .map((name, index) =>
      SchemaColumn.parse({
        schema,
        table,
        name,
        dataType: 'text',
        ordinal: 1 + 2 * index,
        isGenerated: name === 'computed',
      }),
    )
    .reverse()

// In `logins` a generated column stands before `pwd`. The password may then be the first or the
// second value, so both are hidden and only the third is kept.
test.each([
  ["INSERT INTO users VALUES (1, 'a', 'x'), (2, 'b', md5('y'))", '"a" "b"'],
  ['insert ignore `Shop`.`Users` values row(1, "a", "x")', '"a"'],
  ["REPLACE INTO [users] SELECT 1, 'a', 'x' UNION ALL SELECT 2, 'b', 'y' FROM t", '"a" "b"'],
  [
    "INSERT INTO users SELECT 1, 'a', 'x' FROM t WHERE n IN ('b', 'c', 'd') UNION SELECT 2, 'e', 'y'",
    '"a" "b" "c" "d" "e"',
  ],
  ["INSERT INTO users AS u VALUES (1, 'a', 'it''s x') ON CONFLICT DO NOTHING", '"a"'],
  ["INSERT INTO shop.users (*) FORMAT Values (1, 'a', 'it\\'s x')", '"a"'],
  ["EXECUTE 'INSERT INTO users VALUES (1, ''a'', ''x'')'", '"a"'],
  ["-- MCP: client / tool\nINSERT INTO users VALUES (1, 'a', 'x'", '"a"'],
  ["INSERT INTO logins VALUES ('x', 'y', 'a')", '"a"'],
  ["INSERT INTO later VALUES ('a', 'b', 'c')", '"a" "b" "c"'],
  ["INSERT INTO old.users VALUES ('a', 'b', 'c')", '"a" "b" "c"'],
  ["INSERT INTO users (id, name) VALUES ('a', 'b', 'c')", '"a" "b" "c"'],
  [
    "CREATE TRIGGER t AFTER INSERT ON users BEGIN INSERT INTO log VALUES ('a', 'b', 'c')",
    '"a" "b" "c"',
  ],
  ["CREATE OR REPLACE VIEW users AS SELECT 'a', 'b', 'c'", '"a" "b" "c"'],
])('of %s is kept what is no password', (sql, kept) => {
  const { learnColumns, redactStatement } = createStatementRedaction()
  // Marks all columns of `later` as passwords, but for another connection, which must not affect
  // `here`.
  learnColumns('other', columns('shop', 'later', 'password password password'))
  learnColumns('here', [
    ...columns('shop', 'users', 'id name password'),
    ...columns('shop', 'later', 'password a b'),
    ...columns('shop', 'logins', 'computed pwd name'),
  ])
  // Reading `later` again replaces what was known of it, including its password column, while
  // `users` and `logins` stay known.
  learnColumns('here', columns('shop', 'later', 'a b c'))
  const stored = redactStatement('here', sql)
  const texts = stored.match(/(?<=['"])\w(?=['"])/g) ?? []
  expect(texts.map((text) => `"${text}"`).join(' ')).toBe(kept)
  expect(stored.includes('***FILL-IN***')).toBe(stored !== sql)
  // Redacting a stored statement again must change nothing.
  expect(redactStatement('here', stored)).toBe(stored)
})
