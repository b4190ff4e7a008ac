/*
 * Draws the rail of tiles that switch the canvas between modes. IconRail reads the active
 * connection and its engine, decides from them which tiles to offer and how to label the first,
 * and each Tile reads and sets the canvas mode in the session store by itself.
 */
import { Activity, Database, History, Settings, type LucideIcon } from 'lucide-react'
import { databaseLabel } from '../../shared/connections/database-label'
import { engineCaps } from '../../shared/engines/engine-caps'
import { useActiveConnectionLabel } from '../store/presentation/connection-label'
import type { CanvasMode } from '../store/session/ui'
import { useSession } from '../store/use-session'
import { offersHealth } from './offers-health'
import { RailButton } from './rail-button'
import { UpdateTile } from './update-tile'

/** The tiles at the left edge, which choose what fills the main area. Tiles that the engine lacks are hidden. */
export function IconRail() {
  const connection = useSession((session) => session.activeConfig)
  const name = useActiveConnectionLabel()
  // Without a connection the rail shows the tiles that a Postgres connection would have.
  const engine = connection?.engine ?? 'postgres'
  const caps = engineCaps(engine)
  const redisDb = useSession((session) => session.redisDb)
  // Redis shows the number of its current database. Other engines use the database label, then the
  // connection's name, then a fixed word; an empty label falls through as well.
  const database =
    engine === 'redis'
      ? String(redisDb)
      : (connection && databaseLabel(connection)) || name || 'Database'
  return (
    <>
      <Tile
        mode="database"
        icon={Database}
        label={database}
        title={connection ? `${name} — tables and queries` : 'Database'}
      />
      {caps.history && <Tile mode="history" icon={History} label="History" title="Query history" />}
      {offersHealth(engine) && (
        <Tile
          mode="monitor"
          icon={Activity}
          label="Health"
          title="Health advisor — activity, indexes, vacuum, memory, cluster"
        />
      )}
      <span className="flex-1" />
      <UpdateTile />
      <Tile mode="settings" icon={Settings} label="Settings" title="Settings" />
    </>
  )
}

interface TileProps {
  mode: CanvasMode
  icon: LucideIcon
  label: string
  title: string
}

function Tile({ mode, icon: Icon, label, title }: TileProps) {
  // Selects a boolean, so its value stays the same when the mode changes between two other tiles.
  const active = useSession((session) => session.canvasMode === mode)
  const setCanvasMode = useSession((session) => session.setCanvasMode)
  return (
    <RailButton
      icon={<Icon />}
      label={label}
      title={title}
      aria-current={active ? 'page' : undefined}
      onClick={() => setCanvasMode(mode)}
    />
  )
}
