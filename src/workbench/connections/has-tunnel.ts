import { engineCaps } from '../../shared/engines/engine-caps'
import type { ConnectionForm } from './connection-form'

/** Whether the engine can use an SSH tunnel. Others open files, or name servers that a tunnel does not reach. */
export function canTunnel({ engine }: Pick<ConnectionForm, 'engine'>): boolean {
  return engine !== 'opensearch' && engineCaps(engine).ssh
}

export function hasTunnel(form: Pick<ConnectionForm, 'engine' | 'ssh'>): boolean {
  return canTunnel(form) && form.ssh.enabled
}
