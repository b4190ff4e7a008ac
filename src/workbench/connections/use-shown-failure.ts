// Why a connection failed, as far as an audience may know it: the sentences and the server's own words name
// the hosts that were tried.

import type { ConnectDiagnosisSchema } from '../../shared/connections/connect-test'
import { placesOfWord } from '../base/places-of-word'
import { usePresenting } from '../store/presentation/use-presenting'
import { useSession } from '../store/use-session'
import { opensFile } from './field-element-id'

export interface ShownFailure {
  text(text: string): string
  diagnosis(diagnosis: ConnectDiagnosisSchema): ConnectDiagnosisSchema
}

/** `id` is that of the connection that failed. */
export function useShownFailure(id = ''): ShownFailure {
  const presenting = usePresenting()
  const server = useSession(({ savedConnections }) =>
    savedConnections.find((saved) => saved.id === id),
  )
  const sshServer = useSession(({ settings }) => settings.connectionSsh[id])

  function text(words: string): string {
    if (!presenting) return words
    const isServer = server && !opensFile(server.engine) // a file's port means nothing
    const places = [isServer && server, sshServer].flatMap((at) =>
      at ? [at.host, String(at.port)] : [],
    )
    return places.reduce(withoutWord, words).replace(IP, '•••').replaceAll('•••:•••', '•••')
  }
  return {
    text,
    diagnosis: (told) => ({
      ...told,
      ...{ title: text(told.title), detail: text(told.detail), fixes: told.fixes.map(text) },
      raw: text(told.raw),
    }),
  }
}

const IP = /\b\d{1,3}(\.\d{1,3}){3}\b|::1\b/g

/** The host "db" is no part of "dbname". */
function withoutWord(text: string, name: string): string {
  let shown = ''
  let end = 0
  for (const start of placesOfWord(text, name, /[\w-]/)) {
    shown += `${text.slice(end, start)}•••`
    end = start + name.length
  }
  return shown + text.slice(end)
}
