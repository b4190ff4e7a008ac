// A failed connect reaches the page as a message and nothing else, so what the application found out about
// its cause travels at the end of that message.

import { errorText } from '../errors/error-text'
import { ConnectDiagnosisSchema } from './connect-test'

const OPEN = '\n[[ketrel-diagnosis:'
const CLOSE = ']]'

export interface ConnectError {
  readonly text: string // for a reader who sees no more than one line
  readonly diagnosis: ConnectDiagnosisSchema | null
}

export function connectErrorMessage(diagnosis: ConnectDiagnosisSchema): string {
  return oneLine(diagnosis) + OPEN + JSON.stringify(diagnosis) + CLOSE
}

export function readConnectError(error: unknown): ConnectError {
  const message = errorText(error)
  const start = message.lastIndexOf(OPEN)
  if (start < 0 || !message.endsWith(CLOSE)) return { text: message, diagnosis: null }
  const diagnosis = parsed(message.slice(start + OPEN.length, -CLOSE.length))
  return { text: diagnosis ? oneLine(diagnosis) : message.slice(0, start), diagnosis }
}

function oneLine({ title, detail }: ConnectDiagnosisSchema): string {
  return `${title}. ${detail}`
}

function parsed(json: string): ConnectDiagnosisSchema | null {
  try {
    return ConnectDiagnosisSchema.parse(JSON.parse(json))
  } catch {
    return null
  }
}
