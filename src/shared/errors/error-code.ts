// Which of Ketrel's own errors is this? Code that must tell it apart reads this code, so that the sentence stays
// free to improve. It stands in the error's `code`, where systems and servers put theirs, and reaches every process.

export type ErrorCode = 'EXPORT_CANCELLED'

export function hasCode(thrown: unknown, code: ErrorCode): boolean {
  return thrown instanceof Error && 'code' in thrown && thrown.code === code
}
