// What must not be kept of a statement and of a server's error: passwords, and the row values that
// PostgreSQL quotes. For the history, the audit log, the application's log and outside AI clients.

import { writePlaceholder, type Placeholder } from './placeholder'
import { redactFunctionSecrets } from './redact-function-secrets'
import { redactPasswordColumns } from './redact-password-columns'
import { redactPasswordLiterals } from './redact-password-literals'

// Without quotes it may also be SQL that holds no secret: another column, a function's value, NULL.
const PASSWORD_PARAMETER =
  /\b((?:(?:ssl|master_|source_)?password|passwd)=)(?!''(?!')|""(?!"))(?:'[^'\\]*(?:(?:\\.|'')[^'\\]*)*(?:'|$)|"[^"\\]*(?:\\.[^"\\]*)*(?:"|$)|(?!(?:null|default|\?|\$\d+|\w{1,60}[._]passw(?:or)?d)(?:[\s,;)]|$)|\w{1,60}\((?:'(?!')|[\w.]{1,60}[,)]))[^\s'";]+)/gi

// The words of DuckDB's settings, without blanks around the equals sign.
const SETTING =
  /\b((?:(?:s3_)?secret_access_key|(?:s3_)?session_token|bearer_token|encryption_key|connection_string)=)'[^']*(?:''[^']*)*(?:'|$)/gi

// Within a text, where the parameters of a connection may also have blanks around the equals sign.
const TEXT = /'[^']*(?:''[^']*)*'/g
// To look into each text of a dump takes several times as long as all the rest.
const ANY_SPACED_PARAMETER = /passw(?:or)?d\s*=/i
const SPACED_PARAMETER = /\b((?:(?:ssl)?password|passwd)\s*=\s*)(?:''[^']*''|[^\s'";]+)/gi

const URL_PASSWORD = /\b([a-z][a-z0-9+.-]{0,30}:\/\/[^\s/?#:'"]*:)(?:[^\s/?#'"]|'')*@/gi

// The value stands there as it is, with quotes and parentheses of its own. Its end may be missing, as long
// texts are cut.
const INVALID_INPUT = /(invalid input (?:syntax|value) for [^:\n]{1,200}: )"(?:.*"|[^"]*"?)/gi
const KEY_VALUE =
  /(Key \((?:(?!Key \().)*?\)=)\((?:.*?\)(?= already| is not| is still|\.|\n|$)|.*)/g
const FAILING_ROW = /(Failing row contains )\([^]*?(?:\)(?=\.?(?:\n|$))|$)/g

export function redactSqlSecrets(sql: string, placeholder: Placeholder = '***'): string {
  const behind = (found: string, head: string) =>
    head + writePlaceholder(placeholder, found.slice(head.length))
  const redacted = redactFunctionSecrets(
    redactPasswordColumns(redactPasswordLiterals(sql, placeholder), placeholder),
    placeholder,
  )
    .replace(SETTING, behind)
    .replace(PASSWORD_PARAMETER, behind)
  const inTexts = ANY_SPACED_PARAMETER.test(redacted)
    ? redacted.replace(TEXT, (text) => text.replace(SPACED_PARAMETER, behind))
    : redacted
  return inTexts.replace(URL_PASSWORD, (found, head: string) => {
    return `${behind(found.slice(0, -1), head)}@`
  })
}

export function redactErrorText(text: string): string {
  return redactKeyValues(redactSqlSecrets(text).replace(INVALID_INPUT, '$1"***"'))
}

/** Hides the row, or the values of its key, that PostgreSQL adds in parentheses. */
export function redactKeyValues(text: string): string {
  return text.replace(KEY_VALUE, '$1(***)').replace(FAILING_ROW, '$1(***)')
}
