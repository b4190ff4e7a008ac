import { useCallback, useMemo, useRef } from 'react'
import type { GridAnswer, GridCommand, GridModel } from './grid-model'

/** Between those who ask for an action and the part that carries it out; the last to offer itself is asked. */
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
