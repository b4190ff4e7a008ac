import { expect, test } from 'vitest'
import { beginningOf } from './beginning-of'
import { redactErrorText, redactSqlSecrets } from './redact-error-text'
import { containsSecret, redactSecrets } from './redact-secrets'
import { markSecrets, SECRET_TO_FILL_IN, unfilledSecretReason } from './secret-to-fill-in'

const PEM = '-----BEGIN OPENSSH PRIVATE KEY-----\nAAAA\n'

test.each([
  ["ALTER ROLE a PASSWORD 'it''s' VALID UNTIL 'x'", "ALTER ROLE a PASSWORD '***' VALID UNTIL 'x'"],
  [
    "ALTER ROLE a PASSWORD 'x\\'; ALTER ROLE b PASSWORD 'y'",
    "ALTER ROLE a PASSWORD '***'; ALTER ROLE b PASSWORD '***'",
  ],
  ["ALTER ROLE a PASSWORD E'x\\'y'; SELECT 1", "ALTER ROLE a PASSWORD '***'; SELECT 1"],
  ['ALTER ROLE a PASSWORD $p$x$$y$p$; SELECT 1', "ALTER ROLE a PASSWORD '***'; SELECT 1"],
  ["ALTER ROLE a PASSWORD U&'x\\0041' UESCAPE '!'", "ALTER ROLE a PASSWORD '***' UESCAPE '!'"],
  ["ALTER ROLE a PASSWORD'x' LOGIN", "ALTER ROLE a PASSWORD'***' LOGIN"],
  [
    "ALTER ROLE a PASSWORD /*it's*/ -- c\n 'x'\n  'y' LOGIN",
    "ALTER ROLE a PASSWORD /*it's*/ -- c\n '***' LOGIN",
  ],
  [
    "ALTER ROLE a PASSWORD /* a /* b */ c */ 'x' LOGIN",
    "ALTER ROLE a PASSWORD /* a /* b */ c */ '***' LOGIN",
  ],
  [
    "CREATE USER a IDENTIFIED BY /* a /* b */ 'x' /* c */",
    "CREATE USER a IDENTIFIED BY /* a /* b */ '***' /* c */",
  ],
  [
    "EXECUTE 'ALTER ROLE a PASSWORD ''it''''s'' LOGIN'",
    "EXECUTE 'ALTER ROLE a PASSWORD ''***'' LOGIN'",
  ],
  [
    "EXECUTE IMMEDIATE 'ALTER USER a IDENTIFIED BY \\'x\\''",
    "EXECUTE IMMEDIATE 'ALTER USER a IDENTIFIED BY \\'***\\''",
  ],
  [
    "CREATE SUBSCRIPTION s CONNECTION 'postgres://u:it''s@h/d' PUBLICATION p",
    "CREATE SUBSCRIPTION s CONNECTION 'postgres://u:***@h/d' PUBLICATION p",
  ],
  [
    "CREATE SUBSCRIPTION s CONNECTION 'host=h password = ''x y'' user=u'",
    "CREATE SUBSCRIPTION s CONNECTION 'host=h password = *** user=u'",
  ],
  ["CHANGE MASTER TO MASTER_PASSWORD='x'", 'CHANGE MASTER TO MASTER_PASSWORD=***'],
  ["CREATE SECRET (TYPE s3, SECRET 'x')", "CREATE SECRET (TYPE s3, SECRET '***')"],
  [
    "SELECT 'http://h:80','a@b' FROM t WHERE t.password = u.password",
    "SELECT 'http://h:80','a@b' FROM t WHERE t.password = u.password",
  ],
  ["ALTER ROLE a PASSWORD 'never closed", "ALTER ROLE a PASSWORD '***'"],
  ["CREATE USER a IDENTIFIED BY 'x\\'y' REPLACE \"z\"", "CREATE USER a IDENTIFIED BY '***'"],
  [
    "CREATE USER a IDENTIFIED WITH sha256_password BY 'x'",
    "CREATE USER a IDENTIFIED WITH sha256_password BY '***'",
  ],
  [
    "CREATE USER a IDENTIFIED\u200bWITH\u2060plaintext_password\u200bBY\u200b'x'", // ClickHouse reads blanks
    "CREATE USER a IDENTIFIED\u200bWITH\u2060plaintext_password\u200bBY\u200b'***'",
  ],
  [
    "SELECT * FROM mysql\u200b('h:1', 'd', 't', 'u', 'x')",
    "SELECT * FROM mysql\u200b('h:1', 'd', 't', 'u', '***')",
  ],
  ["SET PASSWORD FOR 'a'@'%' = PASSWORD('x')", "SET PASSWORD FOR 'a'@'%' = PASSWORD('***')"],
  ["SET s3_secret_access_key TO 'x'", "SET s3_secret_access_key TO '***'"],
  ["ATTACH 'a.db' (ENCRYPTION_KEY 'x')", "ATTACH 'a.db' (ENCRYPTION_KEY '***')"],
  ["ATTACH 'host=h passwd=x user=u' AS m", "ATTACH 'host=h passwd=*** user=u' AS m"],
  [
    'SELECT 1 FROM t WHERE (t."password")::text = \'x\'',
    'SELECT 1 FROM t WHERE (t."password")::text = \'***\'',
  ],
  [
    "SELECT * FROM postgresql('h:1', 'db', 't', 'user', 'it''s', 'schema')",
    "SELECT * FROM postgresql('h:1', 'db', 't', 'user', '***', 'schema')",
  ],
  [
    "CREATE DATABASE d ENGINE = MySQL('h:1', 'db', 'user', 'x', 1)",
    "CREATE DATABASE d ENGINE = MySQL('h:1', 'db', 'user', '***', 1)",
  ],
  [
    "SELECT * FROM remoteSecure('h', d.t, 'user', 'x', cityHash64(a, 'b'))",
    "SELECT * FROM remoteSecure('h', d.t, 'user', '***', cityHash64(a, 'b'))",
  ],
  [
    "INSERT INTO FUNCTION s3('https://b/f.csv', 'AKIA', 'x', 'CSV') SELECT 1",
    "INSERT INTO FUNCTION s3('https://b/f.csv', 'AKIA', '***', 'CSV') SELECT 1",
  ],
  [
    "SELECT * FROM mysql('h:1', db$$1, 't', 'user', 'x')",
    "SELECT * FROM mysql('h:1', db$$1, 't', 'user', '***')",
  ],
  [
    "SELECT * FROM s3('https://b/f.csv', 'CSV', 'id UInt32, name String')",
    "SELECT * FROM s3('https://b/f.csv', 'CSV', 'id UInt32, name String')",
  ],
  ["SELECT dblink('host=h password=x user=u')", "SELECT dblink('host=h password=*** user=u')"],
  [
    "UPDATE t SET db_password 'x', old_password='y'",
    "UPDATE t SET db_password 'x', old_password='***'",
  ],
  [
    "INSERT INTO users (name, password, mail) VALUES ('a, b', 'it''s', 'c'), (lower('d'), md5('x'), 'e')",
    "INSERT INTO users (name, password, mail) VALUES ('a, b', '***', 'c'), (lower('d'), md5('***'), 'e')",
  ],
  [
    'REPLACE INTO `users` (`pwd`, `name`) VALUES ("x\\"y", "a"), (\'x\\\'y\', "b")',
    'REPLACE INTO `users` (`pwd`, `name`) VALUES (\'***\', "a"), (\'***\', "b")',
  ],
  [
    "INSERT INTO users (name, password, mail) VALUES (''::text, 'x', '')",
    "INSERT INTO users (name, password, mail) VALUES (''::text, '***', '')",
  ],
  [
    "INSERT INTO users (name, user_password) SELECT 'a', 'x' FROM t WHERE b = 'c'",
    "INSERT INTO users (name, user_password) SELECT 'a', '***' FROM t WHERE b = 'c'",
  ],
  [
    "EXECUTE 'INSERT INTO users (name, password) VALUES (''a'', ''x'')'",
    "EXECUTE 'INSERT INTO users (name, password) VALUES (''a'', ''***'')'",
  ],
  [
    "UPDATE u SET password = crypt('x', gen_salt('bf')), name = 'a' WHERE password_hash <> 'y'",
    "UPDATE u SET password = crypt('***', gen_salt('bf')), name = 'a' WHERE password_hash <> '***'",
  ],
  ...[
    "SELECT 1 FROM u WHERE password = '' OR password='' OR password_changed_at = '2024-01-01'",
    "ALTER ROLE a PASSWORD '' VALID UNTIL 'x'",
    "INSERT INTO u (password, name) VALUES (NULL, 'a'), ('', 'b'), ($1, 'c')",
    "SELECT 'my secret', a FROM t WHERE kind IN ('password', 'email')",
    'UPDATE a SET password=NULL, b=1 FROM b WHERE a.password=b.password AND b.password=md5(b.name)',
  ].map((harmless) => [harmless, harmless]),
])('%s keeps no password', (sql, redacted) => {
  expect(redactSqlSecrets(sql)).toBe(redacted)
  // Taken up again, the statement says what is missing and does not run, however often it was hidden.
  const marked = markSecrets(redacted)
  expect(markSecrets(marked)).toBe(marked)
  expect(marked.replaceAll(SECRET_TO_FILL_IN, '***')).toBe(redacted)
  expect(unfilledSecretReason(marked) !== null).toBe(redacted.includes('***'))
})

test.each([
  [
    'invalid input syntax for type integer: "a ""b"""',
    'invalid input syntax for type integer: "***"',
  ],
  ['Key (a, b)=(1, x (y)) already exists.', 'Key (a, b)=(***) already exists.'],
  ['Failing row contains (1, (x), null).', 'Failing row contains (***).'],
  ['Key (lower(mail))=(bob) already exists.', 'Key (lower(mail))=(***) already exists.'],
])('%s keeps no row value', (text, redacted) => {
  expect(redactErrorText(text)).toBe(redacted)
})

test.each([
  [
    'postgres://me@corp:p@ss@host/db and http://me@host:80/',
    'postgres://me@corp:***@host/db and http://me@host:80/',
  ],
  [
    'redis://:a/b?c#d@host/0 and http://host:80/x?q=a@b',
    'redis://:***@host/0 and http://host:80/x?q=a@b',
  ],
  ["postgres://me:p'w@host/db?mail=a@b", 'postgres://me:***@host/db?mail=a@b'],
  ['Authorization: abc', 'Authorization: ***'],
  ['sent Bearer abcdefgh.1', 'sent Bearer ***'],
  [
    '{"db_password": "a\\"b", "api-key":12, "token": "[set]", "secret": null}',
    '{"db_password": "***", "api-key":"***", "token": "[set]", "secret": null}',
  ],
  [
    "PGPASSWORD=x&pwd='y z' token: [left out] passwd=yes",
    "PGPASSWORD=***&pwd='***' token: [left out] passwd=yes",
  ],
  [`key ${PEM}cut off here`, 'key [private key removed]'],
  [`AKIA${'A1'.repeat(8)} AKIA${'A1'.repeat(7)}B`, `[aws key removed] AKIA${'A1'.repeat(7)}B`],
  [`sk-or-${'a'.repeat(8)} ghp_${'a'.repeat(20)}`, '[api key removed] [token removed]'],
  ['eyJhbGciOiJI.eyJzdWIiOiIx.c2ln', '[jwt removed]'],
])('%s keeps no secret', (text, redacted) => {
  expect(redactSecrets(text)).toBe(redacted)
  expect(containsSecret(text)).toBe(true)
  expect(containsSecret(redacted)).toBe(false)
})

test('a known secret is found in every spelling, and whole', () => {
  const secret = `a"b'c,d/é`
  const spellings = [secret, encodeURIComponent(secret), JSON.stringify(secret), `a"b''c,d/é`]
  expect(redactSecrets(spellings.join(' '), ['b', 'c,d/', secret])).toBe('*** *** "***" ***')
  expect(redactSecrets(`password=${secret}`, [secret])).toBe('password=***')
  expect(containsSecret('abc', ['abc'])).toBe(false)
})

test.each(['invalid input syntax for type json: "', 'Failing row contains (', 'Key (a)=('])(
  'of a long message that begins with %s the beginning is kept, without the value',
  (words) => {
    const message = words + '{"name": "bob", "age": 7 '.repeat(100_000)
    expect(redactErrorText(beginningOf(message))).toMatch(/^[\w ()=:]+"?\(?\*{3}[")]$/)
  },
)
