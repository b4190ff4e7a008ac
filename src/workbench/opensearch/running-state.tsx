/*
 * Shows a label in the shared Loading view, which min-h-0 lets shrink.
 */
import { Loading } from '../ui/loading'

export function RunningState({ label }: { label: string }) {
  return <Loading className="min-h-0">{label}</Loading>
}
