// Why did a connect fail, and what helps? Codes decide, texts only where a client has no codes.

import { opensFile } from '../../../shared/engines/engine-facts'
import { isServerAnswer } from '../../../shared/errors/server-answer'
import { withoutLostPrefix } from '../../../shared/errors/connection-lost'
import { hasCode, isErrorCode } from '../../../shared/errors/error-code'
import { errorInfoOf } from '../../../shared/errors/error-info'
import { beginningOf } from '../../../shared/redaction/beginning-of'
import { redactSecrets } from '../../../shared/redaction/redact-secrets'
import type { ConnectDiagnosisSchema } from '../../../shared/connections/connect-test'
import type { ConnectionFailure } from '../connection-services'
import { secretValuesOf } from '../known-secrets'
import type { Diagnosis, Failure } from './failure'
import { failureCode } from './failure-code'
import { diagnoseFile } from './file-failures'
import { diagnoseClickhouse, diagnoseOpensearch } from './http-failures'
import { diagnoseMysql } from './mysql-failures'
import { diagnoseNetwork } from './network-failures'
import { diagnosePostgres } from './postgres-failures'
import { diagnoseRedis } from './redis-failures'
import { diagnoseSsh } from './ssh-failures'
import { diagnoseTls } from './tls-failures'

export const UNKNOWN_CAUSE = 'unknown'

// A list of Redis sentinels may begin with the login for them.
const CREDENTIALS = /(?<=^\s*\w+:\/\/)[^/]*@/

export function diagnose(
  { error, config: given, ssh, forwardError, hasWorked = false }: ConnectionFailure,
  reached?: Failure['reached'],
): ConnectDiagnosisSchema {
  const config = { ...given, host: given.host.replace(CREDENTIALS, '') }
  const info = errorInfoOf(error) ?? {}
  const whole = messageOf(error)
  const message = beginningOf(whole)
  const code = failureCode(info, message)
  const found = findCause({ config, ssh, info, message, code, forwardError, reached, hasWorked })
  const clean = cleaner(given, ssh)
  const errno = (info.errno ?? 0) > 0 ? info.errno : undefined // a negative one says the same as `code`
  const codes = [...new Set([info.code, info.sqlstate, errno, info.status])]
    .filter((value) => value !== undefined && !isErrorCode(value))
    .join(', ')
  const raw = clean(whole || code || 'connection failed') + (codes && `\n(${codes})`)
  if (found) return { ...found, raw } // in our own words, which hold no secret
  const [firstLine = ''] = raw.split('\n')
  return {
    cause: UNKNOWN_CAUSE,
    title: 'The connection failed',
    detail: firstLine,
    fixes: [],
    raw,
  }
}

function findCause(failure: Failure): Diagnosis | undefined {
  const { config, info } = failure
  if (hasCode(info, 'BOOTSTRAP_FAILED')) return undefined // the message already explains everything
  if (opensFile(config.engine)) return diagnoseFile(failure)
  const byEngine = () => ENGINE_DIAGNOSES[config.engine](failure)
  if (isServerAnswer(info)) return byEngine()
  return diagnoseSsh(failure) ?? byEngine() ?? diagnoseTls(failure) ?? diagnoseNetwork(failure)
}

const ENGINE_DIAGNOSES = {
  postgres: diagnosePostgres,
  mysql: diagnoseMysql,
  redis: diagnoseRedis,
  clickhouse: diagnoseClickhouse,
  opensearch: diagnoseOpensearch,
  sqlite: diagnoseFile,
  duckdb: diagnoseFile,
}

/** Returns the error's message. When several addresses were tried, the first failure says enough. */
function messageOf(error: unknown): string {
  const first = error instanceof AggregateError ? (error.errors[0] as unknown) : undefined
  const { message } = (first ?? error ?? {}) as { message?: unknown }
  const text = typeof message === 'string' ? message : String(error)
  return withoutLostPrefix(text).trim() // a connect that failed has lost no connection
}

function cleaner(config: ConnectionFailure['config'], ssh: ConnectionFailure['ssh']) {
  // Masking the user's name because the password is the same word would tell the password.
  const known = [config.host, config.user, config.database, ssh?.host, ssh?.user]
  const inHost = CREDENTIALS.exec(config.host)?.[0].slice(0, -1).split(':') ?? []
  const secrets = [...secretValuesOf(config), ...secretValuesOf(ssh), ...inHost]
  const hidden = secrets.filter((secret) => !known.includes(secret))
  return (text: string) => redactSecrets(text, hidden)
}
