// Hides the hosts that were tried from an audience, when the reason for a failed connection is shown.

import type { ConnectDiagnosisSchema } from '../../shared/connections/connect-test'
import { baseName } from '../../shared/data-files/data-file-kind'
import { withoutAddresses, withoutWords } from '../store/presentation/host-label'
import { usePresenting } from '../store/presentation/use-presenting'
import type { TriedConnection } from '../store/session/connection'
import { useSession } from '../store/use-session'

export interface ShownFailure {
  text(text: string): string
  diagnosis(diagnosis: ConnectDiagnosisSchema): ConnectDiagnosisSchema
}

/** Is about the connection that was last tried, saved or not. */
export function useShownFailure(): ShownFailure {
  const presenting = usePresenting()
  const tried = useSession((session) => session.tried)
  const text = (words: string) => (presenting ? withoutPlaces(words, tried) : words)
  return {
    text,
    diagnosis: (told) => ({
      ...told,
      title: text(told.title),
      detail: text(told.detail),
      fixes: told.fixes.map(text),
      raw: text(told.raw),
    }),
  }
}

/** Hides where the connection leads. Of its files, leaves the name without the folders. */
export function withoutPlaces(text: string, tried: TriedConnection | null): string {
  const { hosts = [], ports = [], files = [] } = tried ?? {}
  let shown = files.reduce((words, path) => words.replaceAll(path, baseName(path)), text)
  shown = withoutAddresses(true, withoutWords(shown, hosts))
  return withoutWords(shown, ports.map(String))
    .replace(CERTIFIED_NAME, '•••')
    .replace(HIDDEN_WITH_PORT, '•••')
}

const CERTIFIED_NAME = /(?<=\bDNS:)[^\s,]+/g // a certificate also names the server's other hosts
const HIDDEN_WITH_PORT = /•••(?::(?:\d+|•••))+/g
