// The symbol of each kind of object, in the sidebar and wherever else one is named.

import {
  Eye,
  Hash,
  Layers2,
  Plug,
  Puzzle,
  Rows3,
  Shapes,
  SquareFunction,
  Table2,
  Workflow,
  type LucideIcon,
} from 'lucide-react'
import type { SchemaTable } from '../../../shared/schema/schema-info'
import type { ObjectRow } from './entity-rows'

export function relationIcon(kind: SchemaTable['kind']): LucideIcon {
  return RELATION_ICONS[kind]
}

export function objectIcon(row: ObjectRow): LucideIcon {
  if (row.type === 'routine') return row.routine.kind === 'procedure' ? Workflow : SquareFunction
  return OBJECT_ICONS[row.type]
}

const RELATION_ICONS = {
  table: Table2,
  view: Eye,
  matview: Layers2,
  foreign: Plug,
  partitioned: Rows3,
}

const OBJECT_ICONS = { sequence: Hash, type: Shapes, extension: Puzzle }
