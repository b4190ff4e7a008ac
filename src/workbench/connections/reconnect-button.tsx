import type { ErrorCode } from '../../shared/errors/error-code'
import { useSession } from '../store/use-session'
import { Button, type ButtonLook } from '../ui/button'
import { openFreshSession } from './open-fresh-session'

/**
 * Whether a server that takes no changes has refused one, though the connection is for changes. After a failover, the
 * address leads to another server than the open session.
 */
export function useMayReachAnother(code: ErrorCode | undefined): boolean {
  const isForChanges = useSession(({ activeConfig }) => activeConfig?.readOnly === false)
  return isForChanges && code === 'SERVER_ONLY_READS'
}

export function ReconnectButton({ size }: Pick<ButtonLook, 'size'>) {
  return (
    <Button
      type="button"
      size={size}
      title="If another server has taken over, a new connection leads to it. Your SQL and staged changes stay."
      onClick={() => void openFreshSession()}
    >
      Reconnect
    </Button>
  )
}
