import { engineCaps } from '../../../shared/engines/engine-caps'
import { BrandMark } from '../brand-mark'
import { useSession } from '../../store/use-session'
import { LeftClusters } from './left-clusters'
import { RightClusters } from './right-clusters'
import { StatusCapsule } from './status-capsule'

/** The row above every screen: where the user is, and what works everywhere. */
export function TopBar() {
  const connected = useSession((session) => session.connectionState === 'connected')
  const sql = useSession((session) => engineCaps(session.activeConfig?.engine).sql)
  return (
    <>
      {/* Centred above the rail; what follows begins where the sidebar's rows do. */}
      <span className="mr-2 flex w-12 shrink-0 justify-center text-fg-2">
        <BrandMark />
      </span>
      {connected && <LeftClusters sql={sql} />}
      <StatusCapsule />
      <RightClusters connected={connected} />
    </>
  )
}
