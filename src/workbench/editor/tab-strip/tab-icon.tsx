/*
 * Maps the kind of a tab to its icon and draws it, hidden from screen readers by default.
 */
import {
  ChartPie,
  FileCode,
  GitCompare,
  KeyRound,
  Layers,
  Radio,
  Search,
  Server,
  SquareTerminal,
  Table2,
  Timer,
  Workflow,
  type LucideProps,
} from 'lucide-react'
import type { TabKind } from '../../store/session/workbench-tab'

/**
 * The Record type makes a new TabKind fail to compile until it has an icon here. Kinds may share
 * one, as `sql` and `os-sql` do.
 */
const icons: Record<TabKind, typeof FileCode> = {
  sql: FileCode,
  table: Table2,
  'er-diagram': Workflow,
  'pg-listen': Radio,
  'result-compare': GitCompare,
  'redis-key': KeyRound,
  'redis-cli': SquareTerminal,
  'redis-pubsub': Radio,
  'redis-analyze': ChartPie,
  'redis-slowlog': Timer,
  'redis-server': Server,
  'os-index': Layers,
  'os-search': Search,
  'os-sql': FileCode,
  'os-console': SquareTerminal,
}

export function TabIcon({ kind, ...icon }: LucideProps & { kind: TabKind }) {
  const Icon = icons[kind]
  // The given props come last, so they can override `aria-hidden`.
  return <Icon aria-hidden {...icon} />
}
