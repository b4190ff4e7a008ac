import type { CellText } from '../cell-display'
import { useSession } from '../../store/use-session'

/** How true and false are written in a cell. */
export type BoolWords = readonly [whenTrue: string, whenFalse: string]

/** SQLite has no truth values of its own: a column that holds 1 must not get the text true. */
export function boolWordsOf(initial: CellText): BoolWords {
  const isSqlite = useSession.getState().activeConfig?.engine === 'sqlite'
  return isSqlite && !/^[a-z]+$/i.test(initial ?? '') ? ['1', '0'] : ['true', 'false']
}
