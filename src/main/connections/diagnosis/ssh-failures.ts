// Why did the SSH tunnel not open? It may be the SSH server, the login there, or the way from it to the database.

import type { ConnectionSshConfig } from '../../../shared/connections/connection-ssh-config'
import { hasCode } from '../../../shared/errors/error-code'
import type { SshErrorCode } from '../ssh-error'
import {
  addressOf,
  type Diagnosis,
  type Failure,
  fixes,
  localNetworkConsent,
  typingSlip,
} from './failure'
import { WRONG_SERVICE } from './failure-code'

/**
 * Two stages can fail: the SSH connection itself, and the way from the SSH server to the database.
 * Without an SSH configuration, or when neither stage failed, the result is undefined, and the
 * failure belongs to some other diagnosis.
 */
export function diagnoseSsh(failure: Failure): Diagnosis | undefined {
  const { ssh, info, forwardError } = failure
  if (!ssh) return undefined
  // The spread comes last and would override the field, but no diagnosis from diagnoseServer sets
  // one, so they all point at the SSH settings. Those from diagnoseForward choose their own field.
  if (info.source === 'ssh') return { field: 'ssh', ...diagnoseServer(failure, ssh) }
  return forwardError === undefined ? undefined : diagnoseForward(failure, ssh, forwardError)
}

/**
 * The Record type demands an entry for each SshErrorCode, so a new code without a text fails the
 * type check. The cause is left out because diagnoseServer derives it from the code.
 */
const KEY_PROBLEMS: Record<SshErrorCode, Omit<Diagnosis, 'cause'>> = {
  KEY_FILE_SILENT: {
    title: "The SSH key file doesn't answer",
    detail: 'It may lie on a drive or network share that is disconnected.',
    fixes: ['Connect the drive again, or choose another key file under SSH tunnel.'],
  },
  KEY_FILE_UNREADABLE: {
    title: 'The SSH key file cannot be read',
    detail: 'It is missing, or Ketrel may not read it.',
    fixes: ['Choose the key file again under SSH tunnel.'],
  },
  KEY_INVALID: {
    title: 'This is not an SSH key',
    detail: 'The chosen file or text holds no private key that Ketrel can read.',
    fixes: [
      'Choose the private key, such as “id_ed25519”.',
      'Copy pasted keys whole, with their first and last line.',
    ],
  },
  KEY_IS_PUBLIC: {
    title: 'This is the public half of the key',
    detail: 'The SSH server has that half already; the login needs the private one.',
    fixes: ['Choose the file of the same name without “.pub”.'],
  },
  KEY_PASSPHRASE_MISSING: {
    title: 'The SSH key needs its passphrase',
    detail: 'The key is encrypted, and no passphrase is given.',
    fixes: ['Enter the passphrase of the key.', 'Or add the key to your SSH agent and use that.'],
  },
  KEY_PASSPHRASE_WRONG: {
    title: 'The passphrase of the SSH key is wrong',
    detail: 'It does not open the key.',
    fixes: ['Type the passphrase again. It belongs to the key, not to the server.'],
  },
  NO_AGENT: {
    title: 'No SSH agent is running',
    detail: 'Ketrel was asked to use the keys of your SSH agent, but found none.',
    fixes: [
      'Start the agent, add your key with “ssh-add”, then start Ketrel again.',
      'Or choose a key file.',
    ],
  },
}

/**
 * Goes from the most specific evidence to the vaguest: Ketrel's own key codes, the host key, the
 * login, network codes, then the wording of the message. The last return catches the rest, so
 * there is always a diagnosis.
 */
function diagnoseServer(
  { info, code = '', message }: Failure,
  ssh: ConnectionSshConfig,
): Diagnosis {
  // Object.hasOwn ignores inherited names such as “toString”, and it is what makes the cast to
  // SshErrorCode below hold at run time.
  if (Object.hasOwn(KEY_PROBLEMS, code)) {
    // KEY_PASSPHRASE_MISSING and KEY_PASSPHRASE_WRONG become “ssh-passphrase”; the others,
    // NO_AGENT among them, become “ssh-key”.
    const cause = code.startsWith('KEY_PASSPHRASE') ? 'ssh-passphrase' : 'ssh-key'
    return { cause, ...KEY_PROBLEMS[code as SshErrorCode] }
  }
  // Tested before level, code and message, so that a refused host key is named as such, whatever
  // error the broken handshake left behind.
  if (info.hostKey) return refusedHostKey(info.hostKey, ssh)
  const server = addressOf(ssh)
  // ssh2 sets this level when the server has turned down the login methods on offer. Hints for
  // methods that are not configured are passed as false.
  if (info.level === 'client-authentication') {
    return {
      cause: 'ssh-login',
      title: 'The SSH server refused the login',
      detail: `${server} answered, but “${ssh.user}” could not log in with ${triedLogins(ssh)}.`,
      fixes: fixes(
        'Check the SSH user: it is not the database user.',
        Boolean(ssh.password) && 'Type the SSH password again. Some servers accept only keys.',
        Boolean(ssh.privateKey || ssh.privateKeyPath) &&
          'Check that the key’s public half is in “authorized_keys” of that user on the server.',
        ssh.useAgent && 'Check with “ssh-add -l” that the agent holds the right key.',
      ),
    }
  }
  switch (code) {
    case 'ENOTFOUND':
    case 'EAI_AGAIN':
      return {
        cause: 'ssh-host-not-found',
        title: 'The SSH server was not found',
        detail: `There is no address for the name “${ssh.host}”.`,
        fixes: [
          'Check the spelling of the SSH host.',
          'Check that this computer is online, and in the right VPN.',
        ],
      }
    // A refusal is itself an answer from the host, so name and route are in order, and only the
    // port or the service is left to check.
    case 'ECONNREFUSED':
      return {
        cause: 'ssh-port-closed',
        title: 'No SSH server is listening there',
        detail: `“${ssh.host}” can be reached, but it accepts no connections on port ${ssh.port}.`,
        fixes: fixes(
          ssh.port === 22
            ? 'Check the SSH port; some servers have another than 22.'
            : 'Check the SSH port; it usually is 22.',
          'Check that the SSH server is running.',
        ),
      }
    // Three kinds of silence share one answer, but only EHOSTUNREACH adds the hint from
    // localNetworkConsent.
    case 'ETIMEDOUT':
    case 'EHOSTUNREACH':
    case 'ENETUNREACH':
      return {
        cause: 'ssh-no-answer',
        title: 'The SSH server did not answer',
        detail: `${server} stayed silent. A firewall on the way often looks like this.`,
        fixes: fixes(
          'Check the SSH host and port.',
          code === 'EHOSTUNREACH' && localNetworkConsent(),
          'Connect to the VPN first, if there is one.',
          'Ask whether your address is allowed in.',
        ),
      }
  }
  // Besides the code, this catches ssh2's own wording when the other side hangs up early or sends
  // no SSH identification line.
  if (code === WRONG_SERVICE || /before handshake|invalid identification/i.test(message)) {
    return {
      cause: 'ssh-wrong-service',
      title: 'This is not an SSH port',
      detail: `Something answers at ${server}, but it does not speak SSH.`,
      fixes: [
        'Check the SSH port; it usually is 22.',
        'The database’s own host and port belong above, not here.',
      ],
    }
  }
  // ssh2 says “no matching …” when client and server have no algorithm in common for a step of the
  // handshake.
  if (/no matching/i.test(message)) {
    return {
      cause: 'ssh-outdated',
      title: 'The SSH server is too old',
      detail: `${server} offers only encryption that is no longer considered safe.`,
      fixes: ['Ask for its SSH software to be updated.'],
    }
  }
  return {
    cause: 'ssh-failed',
    title: 'The SSH connection failed',
    detail: `The connection to ${server} broke before the tunnel was open.`,
    fixes: ['Try again in a moment.', 'The SSH server’s log tells why it hung up.'],
  }
}

/**
 * The two kinds are the same words that KnownHostKeys.refusal returns: “unknown” when no key is
 * remembered for the address, “changed” when another one is. A question that runs out of time
 * counts as a no, so this can appear without the user having declined.
 */
function refusedHostKey(hostKey: 'changed' | 'unknown', { host }: ConnectionSshConfig): Diagnosis {
  if (hostKey === 'unknown') {
    return {
      cause: 'ssh-host-key-unknown',
      title: 'The SSH server was not confirmed',
      detail: `Its key was not accepted, so nothing was sent to “${host}”.`,
      fixes: ['Connect again, compare the fingerprint with the one you were given, and accept it.'],
    }
  }
  return {
    cause: 'ssh-host-key-changed',
    title: 'The SSH server shows another key',
    detail:
      `“${host}” no longer has the key that you trusted. It may have been set up anew, or someone may ` +
      'stand between you and it. Nothing was sent.',
    fixes: [
      'Ask whoever runs the server for its new fingerprint.',
      'Connect again, and accept the key only if it has that fingerprint.',
    ],
  }
}

/**
 * Reads what is configured, not what the server really saw. A key file and a password without an
 * agent give “the key or the password”.
 */
function triedLogins({ password, privateKey, privateKeyPath, useAgent }: ConnectionSshConfig) {
  const tried = fixes(
    Boolean(privateKey || privateKeyPath) && 'the key',
    useAgent && 'the agent’s keys',
    Boolean(password) && 'the password',
  )
  // Joining an empty list gives an empty text, which is falsy, so the sentence still ends properly
  // when no login method is set.
  return tried.join(' or ') || 'no password and no key'
}

/**
 * Here the SSH login has worked and only the onward connection failed. `config` is the database as
 * seen from the SSH server, `ssh` the server in between; mixing them up would send the user to the
 * wrong settings.
 */
function diagnoseForward({ config }: Failure, ssh: ConnectionSshConfig, refusal: Error): Diagnosis {
  const reason = refusal.message
  const target = addressOf(config)
  const isLocal = /^(?:localhost|127\.|\[?::1)/.test(config.host)
  if (hasCode(refusal, 'TUNNEL_FORBIDDEN')) {
    return {
      cause: 'ssh-forward-forbidden',
      title: 'The SSH server allows no tunnel',
      detail: `The login at “${ssh.host}” worked, but it may not pass connections on to ${target}.`,
      fixes: ['Ask for “AllowTcpForwarding” and, if set, “PermitOpen” to allow it.'],
      field: 'ssh',
    }
  }
  if (/refused/i.test(reason)) {
    return {
      cause: 'ssh-forward-refused',
      title: 'Nothing is listening behind the tunnel',
      detail: `“${ssh.host}” was reached, but from there nothing accepts connections on ${target}.`,
      fixes: fixes(
        'Check the database’s port, and that the server is running.',
        isLocal
          ? `Behind a tunnel “${config.host}” is the SSH server itself. If the database runs elsewhere, enter its name.`
          : 'If the database runs on the SSH server itself, its host is “localhost”.',
      ),
      field: 'port',
    }
  }
  // The reason is worded by the system at the far end, so the pattern covers several resolvers,
  // such as “Name or service not known” and “nodename nor servname provided”.
  if (/not known|resolve|name resolution|no address|nodename/i.test(reason)) {
    return {
      cause: 'ssh-forward-host',
      title: 'The SSH server does not know this host',
      detail: `“${ssh.host}” was reached, but it finds no address for “${config.host}”.`,
      fixes: [
        typingSlip(config.host) ?? 'Enter the host as it is called inside that network.',
        'If the database runs on the SSH server itself, its host is “localhost”.',
      ],
      field: 'host',
    }
  }
  // Reached by reasons that match none of the patterns, for example “No route to host” or
  // “Connection timed out”.
  return {
    cause: 'ssh-forward-failed',
    title: 'The tunnel does not reach the database',
    detail: `“${ssh.host}” was reached, but the way from there to ${target} failed.`,
    fixes: [
      'Check the host and the port as seen from the SSH server.',
      'Check that the SSH server may reach the database.',
    ],
    field: 'host',
  }
}
