import { useEffect, useEffectEvent } from 'react'
import type { GridAnswer, GridCommand, GridModel } from './grid-model'

/** Carries out an action that the grid's keys or mouse ask for, while the calling component is shown. */
export function useGridCommand(
  { answer }: Pick<GridModel, 'answer'>,
  command: GridCommand,
  carryOut: GridAnswer,
): void {
  const latest = useEffectEvent(carryOut)
  useEffect(() => answer(command, (cell, how) => latest(cell, how)), [answer, command])
}
