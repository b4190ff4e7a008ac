// Which values that live in the session does a statement set, and which does it use: variables, the number of the
// row inserted last, the rows that were changed? A new session answers with NULL or 0, and the next UPDATE would
// store that.

import { MARIADB_BLOCK, runSkeletonWithNames, statementsOfBlock } from './sql-skeleton'

export interface SessionValues {
  /** Variables that may have another value after the statement. */
  readonly sets: readonly string[]
  /** Expressions that read the session, as the server can be asked for them. */
  readonly uses: readonly string[]
  /** What the statement right before has done, which only the user's last one can tell. */
  readonly usesLast: string | undefined
  /** Whether a SET gives nothing but plain values, so that it does the same when it runs again. */
  readonly isPlain: boolean
  /** Whether a SET gives the session settings, and not only variables. */
  readonly hasSettings: boolean
}

const NONE: SessionValues = {
  sets: [],
  uses: [],
  usesLast: undefined,
  isPlain: true,
  hasSettings: false,
}

export function sessionValues(sql: string, engine: string): SessionValues {
  const finds = READS[engine]
  if (!finds) return NONE
  // The name of a variable may be a text, which a skeleton hides: @'a' is @a.
  const skeleton = runSkeletonWithNames(withNamesInBackquotes(sql), engine).replace(
    QUOTED_FUNCTION,
    '$1',
  )
  if (MAKES_ROUTINE.test(skeleton)) return NONE // whose body runs later
  const values = skeleton.match(finds.values) ?? []
  const [usesLast] = finds.last.exec(skeleton) ?? []
  const variables = engine === 'mysql' ? variablesOf(skeleton) : NONE
  return { ...variables, uses: [...new Set([...values, ...variables.uses])], usesLast }
}

/** Returns what a CALL of MySQL gives to its procedure; undefined for any other statement, and without variables. */
export function callWithVariables(
  sql: string,
): { readonly procedure: string; readonly database?: string; readonly args: string[] } | undefined {
  if (!/^[^@]*\bcall\b/i.test(sql) || !sql.includes('@')) return undefined
  const skeleton = runSkeletonWithNames(withNamesInBackquotes(sql), 'mysql')
  const [, called, args = ''] = /^call ([^\s(]+) ?\((.*)\) ?;?$/.exec(skeleton) ?? []
  const [procedure, database] = called?.replace(/[`"]/g, '').split('.').reverse() ?? []
  if (procedure === undefined || !args.includes('@')) return undefined
  return { procedure, ...(database !== undefined && { database }), args: atTopCommas(args) }
}

/** A variable may be named by a text: @'a b' is @`a b`. */
export function withNamesInBackquotes(sql: string): string {
  return sql.replace(NAMED_BY_TEXT, '@`$2`')
}

const VARIABLE = '(?<![\\w@\'"`$])@(?:`[^`]*`|"[^"]*"|\'\'|[\\w.$\\u0080-\\uffff]+)'
const NAMED_BY_TEXT = /(?<![\w'"`])@(['"])([\w.$\u0080-\uffff]+(?: [\w.$\u0080-\uffff]+)*)\1/g
const VARIABLES = new RegExp(VARIABLE, 'g')
const ASSIGNED = new RegExp(`${VARIABLE}(?= ?:=)|\\binto ${VARIABLE}(?: ?, ?${VARIABLE})*`, 'g')
// The usual way to begin to count rows, which comes before all else in the statement.
const BEGUN = new RegExp(`\\( ?select [^()]*?(${VARIABLE}) ?:= ?(?:-?[\\d.]+|null|'')`, 'g')
const QUOTED_FUNCTION = /["`[](\w+)["`\]](?= ?\( ?\))/g
export const MAKES_ROUTINE =
  /^(?:create|alter)\b[^(]*\b(?:procedure|function|trigger|event|package)\b/

const READS: Readonly<Record<string, { readonly values: RegExp; readonly last: RegExp }>> = {
  mysql: {
    values:
      /\blast_insert_id ?\( ?\)|@@(?:session ?\. ?|local ?\. ?)?`?(?:identity|last_insert_id)\b`?|\blastval ?\([^)]*\)|\bprevious value for [^\s,;)]+/g,
    last: /\b(?:found_rows|row_count) ?\( ?\)|^show (?:warnings|errors|count ?\(.*)|^get .*\bdiagnostics\b/,
  },
  sqlite: { values: /\blast_insert_rowid ?\( ?\)/g, last: /\b(?:total_)?changes ?\( ?\)/ },
}

function variablesOf(skeleton: string): Omit<SessionValues, 'usesLast'> {
  if (MARIADB_BLOCK.test(skeleton)) {
    const steps = statementsOfBlock(skeleton).map(variablesOf)
    const sets = new Set<string>()
    const uses: string[] = []
    for (const step of steps) {
      uses.push(...step.uses.filter((name) => !sets.has(name))) // what one step sets, a later one finds
      for (const name of step.sets) sets.add(name)
    }
    const hasSettings = steps.some((step) => step.hasSettings)
    return { sets: [...sets], uses, isPlain: false, hasSettings }
  }
  const set = /^set (?!statement )/.exec(skeleton)
  if (set) return variablesOfSet(skeleton.slice(set[0].length))
  const found = skeleton.match(VARIABLES) ?? []
  if (/^(?:load|get)\b/.test(skeleton))
    return { sets: found, uses: [], isPlain: false, hasSettings: false }
  const assigned = (skeleton.match(ASSIGNED) ?? []).flatMap((part) => part.match(VARIABLES) ?? [])
  const begun = [...skeleton.matchAll(BEGUN)].map(([, name]) => name)
  const read = skeleton.replace(ASSIGNED, '').match(VARIABLES) ?? []
  // A procedure may give new values to what it is called with.
  const sets = skeleton.startsWith('call ') ? found : assigned
  return {
    sets,
    uses: read.filter((name) => !begun.includes(name)),
    isPlain: false,
    hasSettings: false,
  }
}

function variablesOfSet(assignments: string): Omit<SessionValues, 'usesLast'> {
  const sets: string[] = []
  const uses: string[] = []
  let isPlain = true
  let hasSettings = false
  for (const assignment of atTopCommas(assignments)) {
    const [, target = '', value = assignment] = /^([^=]*?) ?:?= ?(.*)$/.exec(assignment) ?? []
    uses.push(...(value.match(VARIABLES) ?? []).filter((name) => !sets.includes(name)))
    const [variable] = target.match(VARIABLES) ?? []
    if (variable === undefined) hasSettings = true
    else sets.push(variable)
    isPlain &&= (variable === undefined ? PLAIN_SETTING : LITERAL).test(value)
  }
  return { sets, uses, isPlain, hasSettings }
}

const LITERAL =
  /^(?:[-+]? ?[\d.]+(?:e[-+]?\d+)?|0x[\da-f]+|null|true|false|(?:_\w+ ?|[nbx])?(?:''|"[^"]*")(?: collate \w+)?);?$/
const PLAIN_SETTING = /^[^@(]*$/ // a word is one too: SET sql_mode = ansi

function atTopCommas(text: string): string[] {
  const parts = ['']
  let depth = 0
  for (const [piece] of text.matchAll(/"[^"]*"|`[^`]*`|[^"`]/g)) {
    if (piece === '(') depth++
    else if (piece === ')') depth--
    if (piece === ',' && depth === 0) parts.push('')
    else parts[parts.length - 1] += piece
  }
  return parts.map((part) => part.trim())
}
