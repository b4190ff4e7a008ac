// Sends one statement with the values of its variables.
//
// PostgreSQL finds out a parameter's type from its place in the statement. Where it cannot, the value is
// written into the text and the statement sent again. A failure would abort an open transaction, though,
// so within one every value is written in from the start.

import { variableProblem, bindVariables } from './bind-variables'
import { listVariables } from './find-variables'
import type { VariableValues } from './variable-value'

export interface VariableContext {
  readonly engine: string | undefined
  readonly failureIsCostly: boolean // a transaction is open, or will be opened for the statement
}

const MAX_RETRIES = 4

export async function runWithVariables<Result>(
  statement: string,
  values: VariableValues,
  { engine, failureIsCostly }: VariableContext,
  send: (sql: string, params?: (string | null)[]) => Promise<Result>,
): Promise<Result> {
  const names = listVariables(statement, engine)
  if (names.length === 0) return send(statement)
  const problem = variableProblem(statement, values, engine)
  if (problem) throw new Error(problem)

  const infersTypes = (engine ?? 'postgres') === 'postgres'
  const inline = new Set(names.filter(isInlineFromTheStart))
  for (let retry = 0; ; retry++) {
    const { sql, params, paramNames } = bindVariables(statement, values, engine, (name) =>
      inline.has(name),
    )
    try {
      return await (params.length > 0 ? send(sql, [...params]) : send(sql))
    } catch (error) {
      const name = paramNames[uninferableParam(error) - 1]
      if (name === undefined || retry === MAX_RETRIES) throw error
      inline.add(name)
    }
  }

  // Other engines treat every parameter as a text, and 3 > '2' is then false, an error or a wrong sort order.
  function isInlineFromTheStart(name: string): boolean {
    const mode = values[name]?.mode
    return infersTypes ? failureIsCostly : mode === 'number' || mode === 'boolean'
  }
}

/** The number of the parameter whose type the server could not find out; 0 for other failures. */
function uninferableParam(error: unknown): number {
  const message = error instanceof Error ? error.message : ''
  return Number(/could not determine data type of parameter \$(\d+)/i.exec(message)?.[1] ?? 0)
}
