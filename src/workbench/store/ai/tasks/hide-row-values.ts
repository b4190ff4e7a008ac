// Databases quote the value that they refused. Where no rows may leave for a model, it reads the error without.

import { redactErrorText } from '../../../../shared/redaction/redact-error-text'

export function hideRowValues(error: string): string {
  return redactErrorText(error).replace(REFUSED_VALUE, "$1'***'").replace(JSON_LINE, '$1***')
}

// Such as: Duplicate entry 'O'Brien' for key 'name'. Names follow other words and stay, or nobody could help.
const REFUSED_VALUE =
  /\b((?:duplicate entry|duplicate key|value:?|string|element|literal:|range:|format:) )(?:'.*?'|".*?")(?=[\s.,:;)]|$)/gim
const JSON_LINE = /(JSON data, line \d+: ).*/g
