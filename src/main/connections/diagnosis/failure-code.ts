// One code for one kind of failure, whichever client reported it. Some clients hand on only the message
// of what happened to their socket, so there the text has to do.

import { hasCode, type ErrorCode } from '../../../shared/errors/error-code'
import type { ErrorInfoSchema } from '../../../shared/errors/error-info'

/** Codes of our own, also for what clients report in words. */
export const WRONG_SERVICE = 'WRONG_SERVICE' satisfies ErrorCode
export const NO_TLS = 'NO_TLS' satisfies ErrorCode
export const LOGIN_NEEDS_TLS = 'PUBLIC_KEY_RETRIEVAL_NOT_ALLOWED'

// Codes that say no more than "something about TLS", or about the login.
const VAGUE_CODES = [
  'HANDSHAKE_SSL_ERROR',
  'EPROTO',
  'ERR_SSL_WRONG_VERSION_NUMBER',
  'AUTH_SWITCH_PLUGIN_ERROR',
]

const CODES_BY_TEXT: readonly [text: RegExp, code: string][] = [
  [/self[- ]signed certificate/i, 'DEPTH_ZERO_SELF_SIGNED_CERT'],
  [
    /unable to (?:verify the first|get (?:local )?issuer) certificate/i,
    'UNABLE_TO_GET_ISSUER_CERT',
  ],
  [/certificate has expired/i, 'CERT_HAS_EXPIRED'],
  [/certificate is not yet valid/i, 'CERT_NOT_YET_VALID'],
  [/does not match certificate's altnames/i, 'ERR_TLS_CERT_ALTNAME_INVALID'],
  [/unsupported protocol|alert protocol version/i, 'ERR_SSL_UNSUPPORTED_PROTOCOL'],
  [/alert (?:certificate required|bad certificate|unknown ca|handshake failure)/i, 'CLIENT_CERT'],
  [/wrong version number|packet length too long|http request|record layer/i, NO_TLS],
  [/does not support (?:ssl|secure) connection/i, NO_TLS],
  [/needs the server's RSA public key/i, LOGIN_NEEDS_TLS],
  [/http request (?:was sent )?to an? https/i, 'TLS_NEEDED'],
  [
    /unexpected \w+ message from backend|establishing an ssl connection|unknown resp type|reply type byte|port 9000 is for clickhouse-client|parse error: expected http/i,
    WRONG_SERVICE,
  ],
  [/timeout expired|timed out|connection timeout|timeout error/i, 'ETIMEDOUT'],
  [
    /terminated unexpectedly|socket hang up|other side closed|connection is closed|server closed the connection|disconnected before secure/i,
    'ECONNRESET',
  ],
]

const SOCKET_CODE =
  /\b(?:ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ETIMEDOUT|EHOSTUNREACH|ENETUNREACH|ENETDOWN|ECONNRESET|EPIPE|ECONNABORTED)\b/

export function failureCode(info: ErrorInfoSchema, message: string): string | undefined {
  const { code } = info
  if (hasCode(info, 'REQUEST_TIMED_OUT')) return 'ETIMEDOUT'
  if (code && !VAGUE_CODES.includes(code)) return code
  const found = CODES_BY_TEXT.find(([text]) => text.test(message))?.[1]
  return found ?? SOCKET_CODE.exec(message)?.[0] ?? code
}
