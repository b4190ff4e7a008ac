// Databases quote the value that they refused. For whoever may not see rows: a model, or who reads a support bundle.

import { redactErrorText } from './redact-error-text'

export function hideRowValues(error: string): string {
  return redactErrorText(error)
    .replace(REFUSED_VALUE, "$1'***'")
    .replace(UNQUOTED_VALUE, '$1***')
    .replace(JSON_LINE, '$1***')
}

// Such as: Duplicate entry 'O'Brien' for key 'name'. Names follow other words and stay, or nobody could help.
const REFUSED_VALUE =
  /\b((?:duplicate entry|duplicate key|xpath syntax error:|value:?|string|element|literal:|range:|format:) )(?:(?:'.*?'|".*?")(?=[\s.,:;)]|$)|["'].*)/gim
// ClickHouse, such as: Cannot parse uuid O'Brien: Cannot parse UUID from String
const UNQUOTED_VALUE =
  /\b(Cannot (?:parse|read) (?:uuid|IPv[46]|[\w ]{1,40} here:) |Invalid \w{1,40} value (?!for )).+?(?=: Cannot |, should |, cannot |$)/gm
const JSON_LINE = /(JSON data, line \d+: ).*/g
