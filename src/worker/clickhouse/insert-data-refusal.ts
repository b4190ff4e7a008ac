// Would a statement be stored as data? The rows behind INSERT … FORMAT CSV run to the end of the text, and with
// them what a script goes on with.

/**
 * Returns the refusal that the user reads. `dataStart` is undefined for a statement without rows behind it.
 */
export function insertDataRefusal(statement: string, dataStart?: number): string | undefined {
  if (dataStart === undefined) return undefined
  const line = LIKE_STATEMENT.exec(statement.slice(dataStart))?.[0]
  if (line === undefined) return undefined
  return (
    'The rows of an INSERT … FORMAT run to the end of the text, and one of them begins like a statement: ' +
    `“${line.trim().slice(0, 60)}”. Select the INSERT with its rows, and run the selection. ` +
    'If the line is a row, write the rows behind VALUES instead.'
  )
}

const LIKE_STATEMENT =
  /^(?:select [^,;|]|insert into |delete from |with \w+ as |(?:create(?: or replace)?|alter|drop|truncate|rename|optimize) (?:table|view|materialized|database|dictionary|function|user|role) ).*/im
