// Which of Ketrel's own errors is this? Code that must tell it apart reads this code, so that the sentence stays
// free to improve. It stands in the error's `code`, where systems and servers put theirs, and reaches every process.

const ERROR_CODES = ['EXPORT_CANCELLED', 'REQUEST_CANCELLED', 'REQUEST_TIMED_OUT'] as const
export type ErrorCode = (typeof ERROR_CODES)[number]

export function errorWithCode(code: ErrorCode, message: string, options?: ErrorOptions): Error {
  return Object.assign(new Error(message, options), { code })
}

export function hasCode(thrown: unknown, code: ErrorCode): boolean {
  return thrown instanceof Error && 'code' in thrown && thrown.code === code
}

/** Whether a code is one of ours, which no manual explains. */
export function isErrorCode(code: unknown): code is ErrorCode {
  return ERROR_CODES.includes(code as ErrorCode)
}
