// A shared query as a file: plain SQL that any tool can run, under a header of comments with its name and the
// values of its variables.

import { isRecord } from '../../shared/is-record'
import {
  VariableValueSchema,
  type QueryWriteSchema,
  type WorkspaceQuery,
} from '../../shared/workspace/workspace-files'
import { slugify } from './slugify'

type QueryFile = Omit<WorkspaceQuery, 'rev'>

const MARKER = '-- ketrel:query'
// "s", as a pasted name or value may hold a line separator (U+2028), which does not end a line here.
const FIELD = /^--\s*(name|description|connection):(.*)$/s
const VARIABLE = /^--\s*var\s+([A-Za-z_]\w*):[ \t]*(\{.*\})\s*$/s
const VARIABLE_NAME = /^[A-Za-z_]\w*$/

/** Whatever the text is, it is a query: without a header all of it is the SQL. */
export function parseQueryFile(path: string, text: string): QueryFile {
  const baseName = path.slice(path.lastIndexOf('/') + 1).replace(/\.sql$/i, '')
  const lines = withPlainLineEnds(text.replace(/^\uFEFF/, '')).split('\n')
  if (lines[0]?.trim() !== MARKER) {
    return { path, name: baseName, variables: {}, sql: lines.join('\n').trimEnd() }
  }
  const fields: Record<string, string> = {}
  const variables = new Map<string, VariableValueSchema>()
  let line = 1
  for (; line < lines.length; line++) {
    const [, field, value] = FIELD.exec(lines[line]!) ?? []
    const [, variable, json] = VARIABLE.exec(lines[line]!) ?? []
    if (field) fields[field] = value!.trim()
    else if (variable) {
      const value = parseVariable(json!)
      if (value) variables.set(variable, value)
    } else break
  }
  if (lines[line] === '') line++
  const { name, description, connection } = fields
  return {
    path,
    name: name || baseName,
    ...(description && { description }),
    ...(connection && { connection }),
    variables: Object.fromEntries(variables),
    sql: lines.slice(line).join('\n').trimEnd(),
  }
}

export function serializeQueryFile({
  name,
  description = '',
  connection = '',
  variables,
  sql,
}: Pick<QueryWriteSchema, 'name' | 'description' | 'connection' | 'variables' | 'sql'>): string {
  const about = singleLine(description)
  const profile = singleLine(connection)
  const statement = withPlainLineEnds(sql).trimEnd()
  return [
    MARKER,
    `-- name: ${singleLine(name)}`,
    ...(about ? [`-- description: ${about}`] : []),
    ...(profile ? [`-- connection: ${profile}`] : []),
    ...Object.keys(variables)
      .filter((variable) => VARIABLE_NAME.test(variable)) // any other would be read back as SQL
      .sort()
      .map((variable) => {
        const { mode, value } = variables[variable]!
        return `-- var ${variable}: ${JSON.stringify({ mode, value })}`
      }),
    '',
    statement && `${statement}\n`,
  ].join('\n')
}

/** Where a new query goes: a path that is not taken yet. */
export function newQueryPath(
  name: string,
  folder: string,
  isTaken: (path: string) => boolean,
): string {
  const folders = folder
    .split(/[/\\]+/)
    .map((part) => part.trim())
    .filter((part) => !['', '.', '..'].includes(part))
    .map(slugify)
  const stem = [...folders, slugify(name)].join('/')
  let path = `${stem}.sql`
  for (let number = 2; isTaken(path); number++) path = `${stem}-${number}.sql`
  return path
}

function parseVariable(json: string): VariableValueSchema | undefined {
  try {
    const value: unknown = JSON.parse(json)
    return isRecord(value) ? VariableValueSchema.safeParse(value).data : undefined
  } catch {
    return undefined
  }
}

function singleLine(text: string): string {
  return text.replace(/\s+/g, (gap) => (/[\r\n]/.test(gap) ? ' ' : gap)).trim()
}

function withPlainLineEnds(text: string): string {
  return text.replace(/\r\n?/g, '\n')
}
