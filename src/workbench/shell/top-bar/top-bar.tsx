import { engineCaps } from '../../../shared/engines/engine-caps'
import { BrandMark } from '../brand-mark'
import { showsSession } from '../../store/slices/connection-slice'
import { useSession } from '../../store/use-session'
import { BesideCapsule } from './beside-capsule'
import { ChangesCluster } from './changes-cluster'
import { LeftClusters } from './left-clusters'
import { Notices } from './notices'
import { RightClusters } from './right-clusters'
import { StatusCapsule } from './status-capsule'
import { TxnCluster } from './txn-cluster'
import { UpdateBadge } from './update-badge'

/** The row above every screen: where the user is, and what works everywhere. */
export function TopBar() {
  const connected = useSession((session) => session.connectionState === 'connected')
  const showsDatabase = useSession(showsSession) // also a lost one, whose panels can still be opened and closed
  const sql = useSession((session) => engineCaps(session.activeConfig?.engine).sql)
  return (
    <>
      {/* Centred above the rail; what follows begins where the sidebar's rows do. */}
      <h1 aria-label="Ketrel" className="mr-2 flex w-12 shrink-0 justify-center text-fg-2">
        <BrandMark />
      </h1>
      {showsDatabase && <LeftClusters sql={sql} />}
      <BesideCapsule
        before={connected && sql && <TxnCluster />}
        behind={
          <>
            <Notices />
            <UpdateBadge />
            {connected && sql && <ChangesCluster />}
          </>
        }
      >
        <StatusCapsule />
      </BesideCapsule>
      <RightClusters connected={showsDatabase} />
    </>
  )
}
