// The differences of two schemas in one line.

import { plural } from '../../../shared/plural'
import type { DiffRelation, SchemaDiff } from './compute-diff'

/**
 * Turns the lists of a diff into counts joined by ' · ' and leaves out the zeros. When nothing is
 * left, the joined text is empty and the closing phrase takes its place.
 */
export function diffSummary(diff: SchemaDiff): string {
  const { addedTables, droppedTables, kindChanges, changes, detached, notCompared } = diff
  const counted = (count: number, words: string) => (count > 0 ? [`${count} ${words}`] : [])
  const pieces = [
    ...relationCounts('+', addedTables),
    ...relationCounts('-', droppedTables),
    ...counted(kindChanges.length, 'changed kind'),
    ...counted(changes.length, 'altered'),
    ...counted(detached.length, 'detached'),
    ...counted(notCompared.length, `${plural(notCompared.length, 'schema')} not compared`),
  ]
  return pieces.join(' · ') || 'no changes in tables and columns'
}

/**
 * Partitioned tables count as tables and foreign ones as 'other': two added tables and one foreign
 * table give '+2 tables' and '+1 other', with no piece for views.
 */
function relationCounts(sign: '+' | '-', relations: readonly DiffRelation[]): string[] {
  const count = (...kinds: DiffRelation['kind'][]) =>
    relations.filter(({ kind }) => kinds.includes(kind)).length
  const tables = count('table', 'partitioned')
  const views = count('view', 'matview')
  const others = count('foreign')
  return [
    ...(tables > 0 ? [`${sign}${tables} ${plural(tables, 'table')}`] : []),
    ...(views > 0 ? [`${sign}${views} ${plural(views, 'view')}`] : []),
    ...(others > 0 ? [`${sign}${others} other`] : []),
  ]
}
