// Which statements come to a routine that reads what the user had set in a lost session? They don't name that
// themselves: they call the routine, change a table with a trigger, or read a view. All is judged by text.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { bodyOfBlock, heldInSession, usesHeld } from '../../shared/sql/held-in-session'
import { sessionValues } from '../../shared/sql/session-values'
import { runSkeletonWithNames } from '../../shared/sql/sql-skeleton'
import { HELD, namesRoute, variableName, type Route } from './routes'
import { BLOCK, routinesThatName, withoutComments, type Ask, type Routine } from './routine-texts'
import { textsHandedOver } from './texts-handed-over'

/**
 * How one statement of a routine deals with something that the user had set. Both are asked in small letters, with the
 * database of the routine.
 */
export interface Dealing {
  /** `runsTexts`: whether the routine runs statements that it makes of texts. */
  readonly reads: (statement: string, database?: string, runsTexts?: boolean) => boolean
  /** So that what comes later finds this routine's own. */
  readonly sets: (statement: string, database?: string) => boolean
}

/** `name`: as `SessionSetting` has it. */
export function dealingWith(name: string, engine: ConnectionEngine): Dealing {
  if (!name.startsWith(HELD)) {
    const named = (values: readonly string[]) =>
      values.some((value) => variableName(value) === name)
    return {
      reads: (statement) => named(sessionValues(statement, 'mysql').uses),
      sets: (statement) => named(sessionValues(statement, 'mysql').sets),
    }
  }
  const held = name.slice(HELD.length).toLowerCase()
  return {
    reads: (statement, database, runsTexts) => {
      if (/^drop\b/.test(statement)) return false // so that it can be made anew
      const texts = runsTexts
        ? [...statement.matchAll(TEXT)].map(([, text, , quoted]) => (text ?? quoted)!)
        : textsHandedOver(statement, engine)
      return [statement, ...texts].some((sql) => usesHeld(held, sql, engine, database))
    },
    sets: (statement, database) =>
      heldInSession(statement, engine, database).some(
        (one) => one.name === held && !one.isReleased,
      ),
  }
}

const TEXT = /'((?:[^']|'')*)'|(\$\w*\$)([^]*?)\2/g
const RUNS_TEXTS = /\b(?:execute|prepare)\b/

/** Whether a statement of the user's own uses what the session held, be it in a block or by the text of a name. */
export function comesToHeld(
  name: string,
  written: string,
  engine: ConnectionEngine,
  database: string | undefined,
): boolean {
  const sql = engine === 'postgres' ? written.replace(ESCAPED_NAME, unescapedName) : written
  const held = name.slice(HELD.length)
  const called = held.replace(/^\w+ (?:.*\.)?/s, '')
  if (!sql.toLowerCase().includes(called)) return false // a long INSERT is not read for each table
  const body = engine === 'postgres' ? bodyOfBlock(sql) : undefined
  if (body !== undefined) {
    const code = withoutComments(body.toLowerCase(), engine)
    return readsFirst({ body: code, database }, dealingWith(name, engine))
  }
  return [sql, ...textsHandedOver(sql, engine)].some((text) =>
    usesHeld(held, text, engine, database),
  )
}

const ESCAPED_NAME = /\bu&("[^"]+")(?:\s*uescape\s*'(.)')?/gi

/** U&"caf\00e9" is "café". */
function unescapedName(_: string, escaped: string, mark = '\\'): string {
  return escaped
    .replaceAll(mark, '\\')
    .replace(/\\(?:\+([\da-f]{6})|([\da-f]{4}))/gi, (found, long?: string, short?: string) => {
      const code = parseInt((long ?? short)!, 16)
      return code > 0x10_ff_ff ? found : String.fromCodePoint(code)
    })
}

/**
 * Whether a statement or a routine may mean the sequence that was `made`, by itself or with a table. It may compute the
 * name: nextval(kind || '_seq').
 */
export function mayMeanSequence(made: string, sql: string): boolean {
  const [, table] = MAKES_TABLE.exec(made) ?? []
  const begin = table !== undefined && NUMBERS_ROWS.test(made) && `${table.toLowerCase()}_`
  if (begin && [...sql.matchAll(SEQUENCE)].some(([name]) => name.toLowerCase().startsWith(begin))) {
    return true
  }
  return MAKES_SEQUENCE.test(made) && COMPUTES_SEQUENCE.test(sql)
}

// A column that numbers the rows brings a sequence: goods_id_seq.
const MAKES_TABLE = /\btemp(?:orary)?\s+table\s+(?:if\s+not\s+exists\s+)?"?([\w$]+)/i
const NUMBERS_ROWS = /\b(?:big|small)?serial\b|\bidentity\b|\bincluding\s+all\b/i
const SEQUENCE = /(?<![\w$.]|\.")[\w$]+_seq\b/gi

const MAKES_SEQUENCE = /\bcreate\s[\w\s]*\bsequence\b/i
const COMPUTES_SEQUENCE =
  /\b(?:nextval|setval)\s*\(\s*(?!'[^']*'\s*(?:::|[,)])|(?:pg_catalog\.)?pg_get_serial_sequence\b)/i

/** Returns which of these `runners` a statement gives a name that it computes: SELECT clear_out(relname) FROM pg_class. */
export function givenComputedNames(sql: string, runners: readonly string[]): string[] {
  if (runners.length === 0) return []
  const known = new Set(runners)
  const mayCall = [...sql.matchAll(CALLED)].some(([, name]) => known.has(name!.toLowerCase()))
  if (!mayCall && !/\bexecute\b/i.test(sql)) return [] // quickly, as it may be a long INSERT
  const body = bodyOfBlock(sql)
  const skeleton = runSkeletonWithNames(body ?? sql, 'postgres')
  const given = [...skeleton.matchAll(CALLED)]
    .filter(
      ({ 0: call, 1: name, index }) =>
        known.has(name!) && !GIVEN_VALUES.test(skeleton.slice(index + call.length)),
    )
    .map(([, name]) => name!)
  return body !== undefined && RUNS_COMPUTED.test(skeleton) ? [...given, BLOCK] : given
}

const CALLED = /(?<![\w$\u0080-\uffff])([\w$\u0080-\uffff]+)"?[ \t\r\n]*\(/g
const GIVEN_VALUES =
  /^ ?(?:(?:\w+ ?(?:=>|:=) ?)?(?:e?''|-?[\d.]+|null|true|false)(?: ?:: ?[\w.]+)? ?(?:, ?|(?=\))))*\)/
const RUNS_COMPUTED =
  /\bexecute (?!(?:on|function|procedure)\b|(?:format\b|quote_ident\b|e?''|[ (),|])*(?:;|into\b|using\b|loop\b|$))/

/** Whether a routine may read something as the user left it. What is set in one branch may not be in the others. */
export function readsFirst(
  { body, database }: Pick<Routine, 'body' | 'database'>,
  { reads, sets }: Dealing,
): boolean {
  const runsTexts = RUNS_TEXTS.test(body)
  let depth = 0
  let isSet = false
  for (const part of stepsOf(body)) {
    if (/^(?:end|else)/.test(part) && STEP.test(part)) isSet = false
    if (STEP.test(part)) depth += /^end/.test(part) ? -1 : OPENS.test(part) ? 1 : 0
    else if (!isSet && reads(part, database, runsTexts)) return true
    else if (sets(part, database)) {
      if (depth <= 0) return false
      isSet = true
    }
  }
  return false
}

/** Splits a routine into its statements and the words between them. */
export function stepsOf(body: string): string[] {
  return body.split(STEPS).map((text) => text.trim())
}

const WORDS =
  'end\\s+(?:if|case|while|loop|repeat)|if(?!\\s*\\(|\\s+(?:not\\s+)?exists)|case|while|loop|repeat|else(?:if)?|elsif|then|do|begin'
const STEPS = new RegExp(`(;|\\b(?:${WORDS})\\b)`)
const STEP = new RegExp(`^(?:;|${WORDS})$`)
const OPENS = /^(?:if|case|while|loop|repeat)$/

/**
 * Returns the names by which a statement may run one of these, through others too. Undefined when that could not be
 * read, or would keep the user waiting for the connection. `sets`: what gives a routine its own.
 */
export async function routesTo(
  routines: readonly Routine[],
  engine: ConnectionEngine,
  ask: Ask,
  sets: Dealing['sets'] = () => false,
): Promise<Route[] | undefined> {
  const found = new Map<string, Route>()
  const keyOf = ({ name, database = '' }: Pick<Route, 'name' | 'database'>) => `${database}.${name}`
  const add = (routes: readonly Route[]) => {
    const added = routes.filter(({ name, onChange, database }) => {
      const known = found.get(keyOf({ name, database }))
      return !known || (known.onChange && !onChange)
    })
    for (const route of added) found.set(keyOf(route), route)
    return added
  }
  let added = add(
    routines.map(({ name, kind, database }) => ({ name, onChange: kind === 'trigger', database })),
  )
  for (let level = 0; added.length > 0; level++) {
    if (level === MOST_LEVELS || added.length > MOST_FOLLOWED) return undefined
    const callers = await routinesThatName([...new Set(added.map(({ name }) => name))], engine, ask)
    if (!callers) return undefined
    added = add(
      callers.flatMap(({ name, body, kind, database }) =>
        added
          .filter((called) => {
            if (!body.includes(called.name)) return false // quickly, as there may be thousands
            const reads = (text: string) =>
              namesRoute(called, text, database) &&
              (!called.onChange || kind === 'view' || CHANGES.test(text))
            return readsFirst({ body, database }, { reads, sets })
          })
          .map(({ onChange }) => {
            return { name, onChange: kind === 'trigger' || (kind === 'view' && onChange), database }
          }),
      ),
    )
  }
  return [...found.values()]
}

const MOST_LEVELS = 20 // of routines that call others
const MOST_FOLLOWED = 200 // at one level
// A table, which runs the triggers of that.
const CHANGES = /\b(?:insert|replace|update|delete|merge|load|copy|truncate|execute|prepare)\b/
