// What must not be kept of a statement and of a server's error: passwords, and the row values that
// PostgreSQL quotes. For the history, the audit log, the application's log and outside AI clients.

import { maskPasswordLiterals } from './mask-password-literals'

const PASSWORD_PARAMETER =
  /\b((?:ssl|master_|source_)?password=)(?:'[^'\\]*(?:(?:\\.|'')[^'\\]*)*(?:'|$)|"[^"\\]*(?:\\.[^"\\]*)*(?:"|$)|[^\s'";]+)/gi

// Within a text, where the parameters of a connection may also have blanks around the equals sign.
const TEXT = /'[^']*(?:''[^']*)*'/g
const SPACED_PARAMETER = /\b((?:ssl)?password\s*=\s*)(?:''[^']*''|[^\s'";]+)/gi

const URL_PASSWORD = /\b([a-z][a-z0-9+.-]{0,30}:\/\/[^\s/?#:'"]*:)(?:[^\s/?#'"]|'')*@/gi

// The value stands there as it is, with quotes and parentheses of its own. Its end may be missing, as long
// texts are cut.
const INVALID_INPUT = /(invalid input (?:syntax|value) for [^:\n]{1,200}: )"(?:.*"|[^"]*"?)/gi
const KEY_VALUE =
  /(Key \((?:(?!Key \().)*?\)=)\((?:.*?\)(?= already| is not| is still|\.|\n|$)|.*)/g
const FAILING_ROW = /(Failing row contains )\([^]*?(?:\)(?=\.?(?:\n|$))|$)/g

export function redactSqlSecrets(sql: string, mask = '***'): string {
  return maskPasswordLiterals(sql, mask)
    .replace(PASSWORD_PARAMETER, `$1${mask}`)
    .replace(TEXT, (text) => text.replace(SPACED_PARAMETER, `$1${mask}`))
    .replace(URL_PASSWORD, `$1${mask}@`)
}

export function redactErrorText(text: string): string {
  return redactSqlSecrets(text)
    .replace(INVALID_INPUT, '$1"***"')
    .replace(KEY_VALUE, '$1(***)')
    .replace(FAILING_ROW, '$1(***)')
}
