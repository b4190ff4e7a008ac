// What the connection form calls its fields, so that whatever speaks of one uses the same word.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import type { DiagnosisField } from './field-element-id'

export function fieldLabel(field: DiagnosisField, engine: ConnectionEngine = 'postgres'): string {
  switch (field) {
    case 'host':
      return 'Host'
    case 'port':
      return 'Port'
    case 'user':
      return 'User'
    case 'password':
      return 'Password'
    case 'database':
      return engine === 'sqlite' || engine === 'duckdb' ? 'File' : 'Database'
    case 'ssl':
      return 'TLS'
    case 'ssh':
      return 'SSH tunnel'
  }
}

/** Inside a sentence: "password", but "TLS". */
export function fieldWord(field: DiagnosisField, engine?: ConnectionEngine): string {
  return fieldLabel(field, engine).replace(/^[A-Z](?=[a-z])/, (letter) => letter.toLowerCase())
}
