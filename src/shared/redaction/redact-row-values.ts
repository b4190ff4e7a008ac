// Redacts the values of rows in an error, as databases quote what they refused. For readers who may
// not see rows: a model, or whoever gets a support bundle.

import { redactErrorText } from './redact-error-text'

export function redactRowValues(error: string): string {
  return redactErrorText(error)
    .replace(REFUSED_VALUE, "$1'***'")
    .replace(UNQUOTED_VALUE, '$1***')
    .replace(COPIED_LINE, '$1***')
    .replace(BRACKETED_VALUE, '$1[***]')
    .replace(UNREADABLE_VALUE, '***')
    .replace(CONFLICTING_ID, '[***]')
}

// Such as: Duplicate entry 'O'Brien' for key 'name'. Names follow other words and stay, or nobody could help. The value
// may hold quotation marks, so only the line's end and the server's own words end it.
const REFUSED_VALUE =
  /\b((?:duplicate entry|duplicate key|xpath syntax error:|value:?|string:?|element|literal:|with id|range:|format:) )(?:(?:'.*?'|".*?")(?=\.?$| for (?:key|column)\b| of relation\b| is (?:out of range|not)\b| (?:to|as) \w+[:\s]| violates\b| at row\b| \(statement \d|\. Preview of |, (?:should be|expected) )|["'].*)/gim
// ClickHouse, such as: Cannot parse uuid O'Brien: Cannot parse UUID from String
const UNQUOTED_VALUE =
  /\b(Cannot (?:parse|read) (?:uuid|IPv[46]|[\w ]{1,40} here:) |Invalid \w{1,40} value (?!for )).+?(?=: Cannot |, should |, cannot |$)/gm
// PostgreSQL and DuckDB copy the whole line of a file.
const COPIED_LINE =
  /((?:\b(?:JSON data|COPY \S{1,200}), line \d+(?:, column [^\s:]+)?|\bOriginal Line|\bparsed text): ).*/g
// OpenSearch, such as: failed to parse date field [O'Brien] with format [epoch_millis]
const BRACKETED_VALUE = /\b((?:date field|value) )\[(?:.*?\](?=[\s.,:;)]|$)|.*)/gim
const UNREADABLE_VALUE =
  /'.{0,200}'(?= is not an IP string literal)|(?<=\b(?:date|time|timestamp|datetime):).{1,200}?(?= in unsupported format)/g
const CONFLICTING_ID = /\[[^[\]\n]*\](?=: version conflict)/g
