// The ways in which the user can log in to an SSH server, in the order they are tried: the key they
// chose first, since a server hangs up after a few wrong ones and an agent may hold many.

import { homedir } from 'node:os'
import { join } from 'node:path'
import type { AnyAuthMethod, ParsedKey } from 'ssh2'
import type { ConnectionSshConfig } from '../../shared/connections/connection-ssh-config'
import { files } from '../../desktop/files/in-file-process'
import { errorText } from '../../shared/errors/error-text'
import { sshError } from './ssh-error'

const WINDOWS_AGENT = String.raw`\\.\pipe\openssh-ssh-agent`

export async function sshLogins(ssh: ConnectionSshConfig): Promise<AnyAuthMethod[]> {
  const { user: username, password, useAgent } = ssh
  const logins: AnyAuthMethod[] = [{ type: 'none', username }] // some servers know the user already
  const key = await readKey(ssh)
  if (key) logins.push({ type: 'publickey', username, key })
  if (useAgent) {
    const agent =
      process.env.SSH_AUTH_SOCK || (process.platform === 'win32' ? WINDOWS_AGENT : undefined)
    if (agent) logins.push({ type: 'agent', username, agent })
    else if (!key && !password) throw sshError('No SSH agent is running.', { code: 'NO_AGENT' })
  }
  if (password) {
    logins.push({ type: 'password', username, password })
    logins.push({
      type: 'keyboard-interactive', // how many servers ask for the same password
      username,
      prompt: (_name, _instructions, _language, prompts, answer) =>
        answer(prompts.map(({ echo }) => (echo ? '' : password))),
    })
  }
  return logins
}

async function readKey(ssh: ConnectionSshConfig): Promise<ParsedKey | undefined> {
  const text = ssh.privateKey.trim() ? ssh.privateKey : await readKeyFile(ssh.privateKeyPath)
  if (!text) return undefined
  const { default: ssh2 } = await import('ssh2') // Node finds `utils` only there
  const parsed = ssh2.utils.parseKey(text, ssh.passphrase || undefined)
  const key = Array.isArray(parsed) ? (parsed[0] as ParsedKey) : parsed
  if (key instanceof Error) throw describeKeyError(key, ssh.passphrase !== '')
  if (key.isPrivateKey()) return key
  throw sshError('This is the public half of an SSH key.', { code: 'KEY_IS_PUBLIC' })
}

async function readKeyFile(typed: string): Promise<string> {
  const path = typed.trim()
  if (!path) return ''
  try {
    return await files.readText(path.startsWith('~/') ? join(homedir(), path.slice(2)) : path)
  } catch (cause) {
    const reason = errorText(cause)
    const message = `The SSH key file ${path} cannot be read: ${reason}`
    const isSilent = (cause as NodeJS.ErrnoException).code === 'ESILENT'
    throw sshError(message, { code: isSilent ? 'KEY_FILE_SILENT' : 'KEY_FILE_UNREADABLE' }, cause)
  }
}

// The library tells these apart by their text alone.
function describeKeyError(cause: Error, hasPassphrase: boolean): Error {
  if (/no passphrase given/i.test(cause.message)) {
    return sshError('The SSH key needs its passphrase.', { code: 'KEY_PASSPHRASE_MISSING' }, cause)
  }
  if (hasPassphrase && /passphrase|integrity|decrypt/i.test(cause.message)) {
    const message = 'The passphrase does not open the SSH key.'
    return sshError(message, { code: 'KEY_PASSPHRASE_WRONG' }, cause)
  }
  return sshError(`The SSH key cannot be read: ${cause.message}`, { code: 'KEY_INVALID' }, cause)
}
