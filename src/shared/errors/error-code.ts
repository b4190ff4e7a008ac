// Which of Ketrel's own errors is this? Code that must tell it apart reads this code, so that the sentence stays
// free to improve. It stands in the error's `code`, where systems and servers put theirs, and reaches every process.

const ERROR_CODES = [
  'COMPARE_ONLY_READS',
  'EDITS_OUTDATED', // they were made ready for a session that is lost, and not sent
  'EDITS_UNDONE', // the staged edits of a grid: none of them is saved
  'JOB_CANCELLED', // an export or import
  'REQUEST_CANCELLED', // of OpenSearch
  'REQUEST_TIMED_OUT',
  'RUN_HELD_BACK', // by the page, until the user has decided about a Safe Run
  'SAFE_RUN_PENDING', // it holds the session until then
  'SAFE_RUN_STILL_OPEN', // a decision was refused, and the run waits for another one
  'SERVER_ONLY_READS',
  'STATEMENT_CANCELLED',
  'STATEMENT_TIMED_OUT',
  'WRITTEN_BY_ROUTINE', // a trigger or a routine of the database wrote the message

  // Why a connect failed, where no server, client or system says it by a code of its own:
  'BOOTSTRAP_FAILED',
  'CLUSTER_NOT_WHOLE',
  'EXCEL_EXTENSION_MISSING', // which DuckDB may download, once the user agrees
  'FILE_MISSING',
  'NO_FILE_CHOSEN',
  'NO_TLS',
  'NOT_A_FILE',
  'POSTGRES_EXTENSION_MISSING',
  'TLS_CA_UNREADABLE',
  'TLS_CERTIFICATE_UNREADABLE',
  'TLS_KEY_UNREADABLE',
  'TLS_MODE_REFUSED',
  'TUNNEL_FORBIDDEN',
  'WRONG_SERVICE',
] as const
export type ErrorCode = (typeof ERROR_CODES)[number]

export function errorWithCode(code: ErrorCode, message: string, options?: ErrorOptions): Error {
  return Object.assign(new Error(message, options), { code })
}

/** Takes an error, or the codes that were read from one. */
export function hasCode(thrown: unknown, code: ErrorCode): boolean {
  return (thrown as { code?: unknown } | null | undefined)?.code === code
}

/** Whether a code is one of ours, which no manual explains. */
export function isErrorCode(code: unknown): code is ErrorCode {
  return ERROR_CODES.includes(code as ErrorCode)
}
