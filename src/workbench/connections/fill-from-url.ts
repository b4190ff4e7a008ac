// A URL typed or pasted into the connection form fills in the server and the login. The rest, the name and
// the environment among them, stays as it is.

import { asConnectionUrl } from '../../shared/connections/as-connection-url'
import { engineForScheme, parseConnectionUrl } from '../../shared/connections/connection-url'
import { effectiveTlsMode } from '../../shared/connections/tls-policy'
import { ENGINES } from '../../shared/engines/engine-facts'
import { errorText } from '../../shared/errors/error-text'
import { hasUsualLogin, type ConnectionForm } from './connection-form'

const URL_SCHEME = /^\s*([a-z][a-z\d+.-]*):\/\/\S+\s*$/i

/** Whether a pasted text is meant for the whole form and not for the field that it was pasted into. */
export function isConnectionUrl(text: string): boolean {
  const [, scheme] = URL_SCHEME.exec(asConnectionUrl(text)) ?? []
  return scheme !== undefined && engineForScheme(scheme) !== undefined
}

/** Reads an address that stands in the host field as the URL field does. Other forms stay as they are. */
export function withAddressRead(form: ConnectionForm): ConnectionForm {
  if (!isWholeAddress(form)) return form
  try {
    return filledFromUrl(form, form.host)
  } catch {
    return form // `whyUnread` says why
  }
}

/** Why the address in the host field cannot be read. Undefined when it can, and for a mere host. */
export function whyUnread(form: ConnectionForm): string | undefined {
  if (!isWholeAddress(form)) return undefined
  try {
    filledFromUrl(form, form.host)
    return undefined
  } catch (error) {
    return errorText(error)
  }
}

/** Redis has hosts that look like a URL: several sentinels or nodes, or the path of a socket. */
function isWholeAddress({ engine, host }: ConnectionForm): boolean {
  if (engine === 'redis' && /^\s*(?:sentinel|cluster|unix):/i.test(host)) return false
  return asConnectionUrl(host).includes('://')
}

/** Returns the form with the parts of the URL. Throws an error for the user when the text is no such URL. */
export function filledFromUrl(form: ConnectionForm, text: string): ConnectionForm {
  const parsed = parseConnectionUrl(text)
  const isWebAddress = /^\s*https?:/i.test(text)
  // The address of a web page tells where a server is, and nothing about its engine or its login.
  const keepsLogin = isWebAddress && !parsed.user
  if (keepsLogin && !/^(?:opensearch|clickhouse)$/.test(form.engine) && !hasUsualLogin(form)) {
    const namesPort = /:\d+\s*(?:$|[/?#])/.test(text)
    return { ...form, host: parsed.host, port: namesPort ? String(parsed.port) : form.port }
  }
  const { engine, host, port, database, user, password, ssl, tls, bootstrapSql } = parsed
  // ClickHouse is reached over HTTP too, and the URL does not say so. The engine that the user has chosen
  // decides.
  const isClickhouse = form.engine === 'clickhouse' && isWebAddress
  const keepsPassword = keepsLogin || (host === form.host && user === form.user)
  const isUsualPort = isClickhouse && port === ENGINES[engine].port
  return {
    ...form,
    engine: isClickhouse ? 'clickhouse' : engine,
    host,
    port: isUsualPort ? (tls ? '8443' : '8123') : String(port),
    database: isClickhouse ? form.database : database,
    user: keepsLogin && (isClickhouse || engine === form.engine) ? form.user : user,
    // The form's own URL never shows the password, so a change of it must not lose that.
    password: password || (keepsPassword ? form.password : ''),
    tls: { ...form.tls, mode: effectiveTlsMode({ ssl, tls }) },
    startupSql: withLines(form.startupSql, bootstrapSql),
    connectTimeoutSeconds: parsed.connectTimeoutSeconds,
  }
}

function withLines(startupSql: string, added = ''): string {
  if (startupSql.includes(added)) return startupSql
  return startupSql.trim() ? `${startupSql.trimEnd()}\n${added}` : added
}
