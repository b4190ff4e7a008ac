// Where SQL says a password, in the words of each engine. A literal is matched whole, however it
// quotes: an early end would leave the rest of the password behind. The end may be missing, since
// statements are mistyped and long ones are cut.

const PLAIN = String.raw`'[^']*(?:''[^']*)*(?:'|$)`
const ESCAPED = String.raw`'[^'\\]*(?:(?:\\[^]|'')[^'\\]*)*(?:'|\\?$)`
const DOUBLE_QUOTED = String.raw`"[^"\\]*(?:(?:\\[^]|"")[^"\\]*)*(?:"|\\?$)`
const DOLLAR_QUOTED = String.raw`\$(?<tag>(?:[a-z_]\w*)?)\$[^]*?(?:\$\k<tag>\$|$)`

// In PostgreSQL a backslash is an ordinary character unless the literal begins with E.
const PASSWORD = new RegExp(
  String.raw`(?<words>\b(?:password|passphrase)(?:\s+|\s*\(\s*|\s+=\s*|\s*=\s+))` +
    `(?:E${ESCAPED}|${PLAIN}|${DOLLAR_QUOTED})`,
  'gi',
)

// In MySQL and ClickHouse it always escapes. REPLACE names the old password beside the new one.
const MYSQL_LITERAL = `(?:${ESCAPED}|${DOUBLE_QUOTED})`
const MYSQL_PASSWORD = new RegExp(
  String.raw`(?<words>\bidentified\s+(?:with\s+\S+\s+)?by\s+(?:password\s+)?` +
    String.raw`|(?:^|;)\s*set\s+password\s*(?:for\s[^=;]{1,300})?=\s*(?:password\s*\(\s*)?)` +
    String.raw`${MYSQL_LITERAL}(?:\s+replace\s+${MYSQL_LITERAL})?`,
  'gi',
)

/** The words stay as they were, with `'***'` in place of the literal after them. */
export function maskPasswordLiterals(sql: string): string {
  return sql.replace(MYSQL_PASSWORD, "$<words>'***'").replace(PASSWORD, "$<words>'***'")
}
