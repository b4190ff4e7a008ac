import { useCallback, useMemo, useRef } from 'react'
import type { GridAnswer, GridCommand, GridModel } from './grid-model'

/**
 * Connects whoever asks for an action with the part of the grid that carries it out. If several parts register
 * for the same action, the last one gets it.
 */
export function useGridCommands(): Pick<GridModel, 'run' | 'answer'> {
  const answers = useRef(new Map<GridCommand, GridAnswer>())
  const run = useCallback<GridModel['run']>(
    (command, cell, how = {}) => answers.current.get(command)?.(cell, how) ?? false,
    [],
  )
  const answer = useCallback<GridModel['answer']>((command, carryOut) => {
    const { current } = answers
    current.set(command, carryOut)
    return () => {
      if (current.get(command) === carryOut) current.delete(command)
    }
  }, [])
  return useMemo(() => ({ run, answer }), [run, answer])
}
