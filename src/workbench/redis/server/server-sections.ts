// The sections of the server screen: what each asks the server, and how its answer is laid out.

import { clientRows, configRows, infoRows, type ServerRow } from './server-rows'

export type SectionId = 'info' | 'clients' | 'config'

export interface SectionColumn {
  readonly label: string
  readonly width?: number
  readonly align?: 'right'
}

export interface ServerSection {
  readonly command: readonly string[]
  readonly noun: string
  readonly columns: readonly SectionColumn[]
  readonly rowsOf: (reply: unknown) => readonly ServerRow[]
}

export const SERVER_SECTIONS: Readonly<Record<SectionId, ServerSection>> = {
  info: {
    command: ['INFO', 'everything'],
    noun: 'field',
    columns: [{ label: 'section', width: 130 }, { label: 'field', width: 260 }, { label: 'value' }],
    rowsOf: infoRows,
  },
  clients: {
    command: ['CLIENT', 'LIST'],
    noun: 'client',
    columns: [
      { label: 'id', width: 70, align: 'right' },
      { label: 'addr', width: 170 },
      { label: 'name', width: 120 },
      { label: 'user', width: 90 },
      { label: 'db', width: 50, align: 'right' },
      { label: 'age', width: 70, align: 'right' },
      { label: 'idle', width: 70, align: 'right' },
      { label: 'cmd', width: 130 },
      { label: 'flags' },
    ],
    rowsOf: clientRows,
  },
  config: {
    command: ['CONFIG', 'GET', '*'],
    noun: 'parameter',
    columns: [{ label: 'parameter', width: 300 }, { label: 'value' }],
    rowsOf: configRows,
  },
}

const PASSWORDS = new Set([
  ...['requirepass', 'masterauth', 'primaryauth'],
  ...['tls-key-file-pass', 'tls-client-key-file-pass'],
])

/** Whether the parameter holds a password, which is shown only when the user asks for it. */
export function isPassword(parameter: string): boolean {
  return PASSWORDS.has(parameter.toLowerCase())
}
