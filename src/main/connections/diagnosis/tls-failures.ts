// Why did the encrypted connection fail? It may be a certificate, a TLS file, or a mode that is not accepted.

import { effectiveTlsMode } from '../../../shared/connections/tls-policy'
import { ENGINES } from '../../../shared/engines/engine-facts'
import { hasCode } from '../../../shared/errors/error-code'
import { tlsNeeded } from './account-diagnoses'
import { addressOf, type Diagnosis, type Failure, fixes } from './failure'
import { NO_TLS } from './failure-code'

/**
 * Problems on this side come first, then the case without TLS, then the codes of a failed
 * handshake. Undefined means that the failure has nothing recognisable to do with TLS.
 */
export function diagnoseTls(failure: Failure): Diagnosis | undefined {
  const { code = '', info, config } = failure
  // The codes for unreadable files and a refused mode are looked up on info before the effective
  // mode is considered, so they are reported even where that mode is “disable”.
  if (hasCode(info, 'TLS_CA_UNREADABLE')) return unreadableFile('CA', config.tls?.caFile)
  if (hasCode(info, 'TLS_CERTIFICATE_UNREADABLE')) {
    return unreadableFile('client certificate', config.tls?.certFile)
  }
  if (hasCode(info, 'TLS_KEY_UNREADABLE')) return unreadableFile('client key', config.tls?.keyFile)
  if (hasCode(info, 'TLS_MODE_REFUSED')) return refusedMode(failure)
  // With TLS off, the one TLS matter left is a server that insists on it. Returning here keeps the
  // certificate codes below from being considered.
  if (effectiveTlsMode(config) === 'disable') {
    return code === 'TLS_NEEDED' ? tlsNeeded(failure) : undefined
  }
  // The `||` matters: a server name of mere blanks is trimmed to nothing and must fall back to the
  // host, which `??` would not do.
  const name = config.tls?.servername?.trim() || config.host
  switch (code) {
    // These codes from certificate verification share one meaning for the user: the chain does not
    // lead to a CA that is trusted here.
    case 'DEPTH_ZERO_SELF_SIGNED_CERT':
    case 'SELF_SIGNED_CERT_IN_CHAIN':
    case 'UNABLE_TO_VERIFY_LEAF_SIGNATURE':
    case 'UNABLE_TO_GET_ISSUER_CERT':
    case 'UNABLE_TO_GET_ISSUER_CERT_LOCALLY':
    case 'CERT_UNTRUSTED':
    case 'INVALID_CA':
      return untrusted(failure)
    case 'ERR_TLS_CERT_ALTNAME_INVALID':
    case 'HOSTNAME_MISMATCH':
      return {
        cause: 'certificate-name',
        title: 'The certificate is for another name',
        detail: `The server’s certificate is not valid for “${name}”.`,
        fixes: [
          'Connect by the name that the certificate was made for.',
          'Or enter that name as the server name under TLS.',
          'If the server has no fixed name, the mode “Verify CA” checks only who signed it.',
        ],
        field: 'ssl',
      }
    case 'CERT_HAS_EXPIRED':
    case 'CERT_NOT_YET_VALID':
      return {
        cause: 'certificate-date',
        title:
          code === 'CERT_HAS_EXPIRED'
            ? 'The certificate has expired'
            : 'The certificate is not valid yet',
        detail: `By this computer’s clock, the certificate of “${config.host}” is not valid today.`,
        fixes: ['Ask whoever runs the server to renew it.', 'Check this computer’s date and time.'],
        field: 'ssl',
      }
    case 'CERT_REVOKED':
    case 'CERT_REJECTED':
      return {
        cause: 'certificate-revoked',
        title: 'The certificate was withdrawn',
        detail: `Whoever signed the certificate of “${config.host}” no longer vouches for it.`,
        fixes: ['Do not send a password there. Ask whoever runs the server.'],
        field: 'ssl',
      }
    // A server that answers in plain text makes OpenSSL read those bytes as a TLS record, hence
    // the complaints about a wrong version or an excessive length.
    case NO_TLS:
    case 'HANDSHAKE_NO_SSL_SUPPORT':
    case 'ERR_SSL_WRONG_VERSION_NUMBER':
    case 'ERR_SSL_PACKET_LENGTH_TOO_LONG':
      return noTls(failure)
    case 'ERR_SSL_UNSUPPORTED_PROTOCOL':
    case 'ERR_SSL_TLSV1_ALERT_PROTOCOL_VERSION':
    case 'ERR_SSL_DH_KEY_TOO_SMALL':
      return {
        cause: 'tls-outdated',
        title: 'The server’s TLS is too old',
        detail: `“${config.host}” offers only encryption that is no longer considered safe.`,
        fixes: [
          'Ask for TLS 1.2 or newer to be enabled on the server.',
          'An SSH tunnel protects the connection until then.',
        ],
        field: 'ssl',
      }
  }
  // An alert comes from the server, so unlike the codes above it concerns the client's
  // certificate. ERR_SSL_TLSV1_ALERT_UNKNOWN_CA, for instance, means that the server does not know
  // who signed it. The alert about the protocol version has already returned from the switch.
  if (
    code === 'CLIENT_CERT' ||
    /ALERT_(?:CERTIFICATE|BAD_CERT|UNKNOWN_CA|HANDSHAKE_FAIL)/.test(code)
  ) {
    return clientCertificate(failure)
  }
  // The anchors keep this to errors in reading key material, such as ERR_OSSL_PEM_NO_START_LINE;
  // handshake errors begin with ERR_SSL_ and do not match.
  if (/^ERR_OSSL_|^ERR_CRYPTO_/.test(code)) {
    return {
      cause: 'tls-file',
      title: 'A TLS file cannot be used',
      detail:
        'The CA file, the client certificate or its key is damaged, or the key does not belong to the certificate.',
      fixes: [
        'Choose the files again; each must be in PEM format.',
        'The key must have no passphrase.',
      ],
      field: 'ssl',
    }
  }
}

/** The server asked for a client certificate, or did not accept the one that it got. */
export function clientCertificate({ config }: Failure): Diagnosis {
  // A certificate may be given as a path or as text. Having either turns “is needed” into “was
  // refused”.
  const hasOne = Boolean(config.tls?.certFile || config.tls?.cert)
  return {
    cause: 'client-certificate',
    title: hasOne ? 'The client certificate was refused' : 'A client certificate is needed',
    detail: hasOne
      ? `“${config.host}” does not accept the certificate that was sent.`
      : `“${config.host}” lets in only clients that show a certificate.`,
    fixes: [
      'Choose the client certificate and its key under TLS.',
      'Check that it has not expired and was made for this server.',
    ],
    field: 'ssl',
  }
}

function untrusted({ config }: Failure): Diagnosis {
  // With a CA of the user's own, that choice is the suspect; without one, the server's CA has yet
  // to be supplied.
  const hasCa = Boolean(config.tls?.caFile || config.tls?.ca)
  return {
    cause: 'certificate-untrusted',
    title: 'The certificate is not trusted',
    detail: hasCa
      ? `The certificate of “${config.host}” was not signed by the CA file that was chosen.`
      : `The certificate of “${config.host}” was signed by someone this computer does not know.`,
    fixes: [
      hasCa
        ? 'Choose the CA file that belongs to this server.'
        : 'Choose the server’s CA file under TLS; whoever runs the server has it.',
      'The mode “Require” encrypts without checking whom you talk to: only for networks you trust, and not for a connection tagged “prod”.',
    ],
    field: 'ssl',
  }
}

export function noTls({ config }: Failure): Diagnosis {
  // The port hint needs a known TLS port that is not in use already: if tlsPort were 6380, a
  // connection on 6379 would get the hint and one on 6380 would not.
  const { label, tlsPort } = ENGINES[config.engine]
  return {
    cause: 'tls-unsupported',
    title: 'The server has no TLS on this port',
    detail: `${addressOf(config)} takes connections, but does not answer to TLS.`,
    fixes: fixes(
      tlsPort !== undefined &&
        tlsPort !== config.port &&
        `Check the port: with TLS, ${label} usually has ${tlsPort}.`,
      'Turn TLS off if you trust the network, or use an SSH tunnel.',
      'Ask for TLS to be enabled on the server.',
    ),
    field: 'ssl',
  }
}

/**
 * The path is optional in the configuration; the default keeps the word “undefined” out of the
 * sentence.
 */
function unreadableFile(what: string, path = ''): Diagnosis {
  return {
    cause: 'tls-file',
    title: `The TLS ${what} file cannot be read`,
    detail: `“${path}” is missing, or Ketrel may not read it.`,
    fixes: ['Choose the file again under TLS.'],
    field: 'ssl',
  }
}

/**
 * The error's message is shown unchanged as the detail, so whoever raises TLS_MODE_REFUSED writes
 * a sentence for the user.
 */
function refusedMode({ message, config }: Failure): Diagnosis {
  const mode = config.engine === 'mysql' ? 'Verify CA' : 'Verify full'
  return {
    cause: 'tls-mode-refused',
    title: 'Production needs a checked certificate',
    detail: message,
    fixes: [`Set the TLS mode to “${mode}”, and choose a CA file if the server needs one.`],
    field: 'ssl',
  }
}
