// Where SQL says a password, in the words of each engine. A literal is matched whole, however it
// quotes: an early end would leave the rest of the password behind. The end may be missing, since
// statements are mistyped and long ones are cut.

const PLAIN = String.raw`'[^']*(?:''[^']*)*(?:'|$)`
const ESCAPED = String.raw`'[^'\\]*(?:(?:\\[^]|'')[^'\\]*)*(?:'|\\?$)`
const DOUBLE_QUOTED = String.raw`"[^"\\]*(?:(?:\\[^]|"")[^"\\]*)*(?:"|\\?$)`
const DOLLAR_QUOTED = String.raw`\$(?<tag>(?:[a-z_]\w*)?)\$[^]*?(?:\$\k<tag>\$|$)`
// In a statement that is itself a text, each quote is written twice or behind a backslash.
const WITHIN_TEXT =
  String.raw`(?<twice>(?:''){1,4})(?=[^'\s;,)])(?:\k<twice>\k<twice>|(?!\k<twice>)[^])*(?:\k<twice>|$)` +
  String.raw`|(?<slashed>\\+["'])[^]*?(?:\k<slashed>|$)`

// Blanks and comments. Those have a limit, or a text full of open ones would take for ever.
const GAP = String.raw`(?:\s|(?:--|#)[^\n]{0,999}\n|/\*[^]{0,999}?\*/)`
const WORD = String.raw`\b(?:(?:ssl|master_|source_)?password|passphrase|secret)`

// In PostgreSQL a backslash is an ordinary character unless the literal begins with E. A literal goes on
// in the next line when there is nothing but another one.
const PASSWORD = new RegExp(
  String.raw`(?<words>${WORD}(?:${GAP}*(?:\(${GAP}*)?|${GAP}+=${GAP}*|${GAP}*=${GAP}+))` +
    String.raw`(?:${WITHIN_TEXT}|(?:E${ESCAPED}|(?:U&|N)?${PLAIN})(?:\s*\n\s*${PLAIN})*|${DOLLAR_QUOTED})`,
  'gi',
)

// In MySQL and ClickHouse it always escapes. REPLACE names the old password beside the new one.
const MYSQL_LITERAL = `(?:${ESCAPED}|${DOUBLE_QUOTED})`
const MYSQL_PASSWORD = new RegExp(
  String.raw`(?<words>\bidentified${GAP}+(?:(?:with|via)${GAP}+\S+${GAP}+)?(?:by|as|using)(?:${GAP}+password)?${GAP}*` +
    String.raw`|(?:^|;)\s*set\s+password\s*(?:for\s[^=;]{1,300})?=\s*(?:password\s*\(\s*)?)` +
    String.raw`(?:${WITHIN_TEXT}|${MYSQL_LITERAL}(?:\s+replace\s+${MYSQL_LITERAL})?)`,
  'gi',
)

/** The words stay as they were, with `'***'` in place of the literal after them. */
export function maskPasswordLiterals(sql: string): string {
  return sql.replace(MYSQL_PASSWORD, maskLiteral).replace(PASSWORD, maskLiteral)
}

function maskLiteral(...match: unknown[]): string {
  const { words, twice, slashed } = match.at(-1) as Record<string, string | undefined>
  const quote = twice ?? slashed ?? "'"
  return `${words}${quote}***${quote}`
}
