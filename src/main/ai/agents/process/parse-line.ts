// One line of an agent as a document with fields. Whatever else it prints is no message to us.

import { isRecord } from '../../../../shared/is-record'

export function parseLine(line: string): Record<string, unknown> | undefined {
  try {
    const document: unknown = JSON.parse(line)
    return isRecord(document) ? document : undefined
  } catch {
    return undefined
  }
}
