// How each engine is named and drawn wherever a connection is shown.

import {
  Boxes,
  Database,
  DatabaseZap,
  FileSpreadsheet,
  HardDrive,
  Layers,
  Rows3,
  type LucideIcon,
} from 'lucide-react'
import type { ConnectionEngine } from '../../shared/connections/connection-config'

export const ENGINE_ICON: Readonly<Record<ConnectionEngine, LucideIcon>> = {
  postgres: Database,
  redis: Layers,
  opensearch: Boxes,
  sqlite: HardDrive,
  mysql: DatabaseZap,
  clickhouse: Rows3,
  duckdb: FileSpreadsheet,
}
