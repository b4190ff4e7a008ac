// A new index as the form shows it, and as the JSON that the cluster gets. Whatever the form has no field for
// stays as it was written, digit for digit, so that both can be edited in turn.

import { isRecord } from '../../../../shared/is-record'
import { prettyJson } from '../../../../shared/json-text'
import { jsonMembers, jsonOfMembers } from '../../documents/json-members'

type Members = ReadonlyMap<string, string> // names and JSON texts

export interface IndexSpec {
  readonly shards: number
  readonly replicas: number
  readonly fields: readonly FieldSpec[]
  readonly otherSettings: Members
  readonly otherMappings: Members // dynamic templates, routing and the like
  readonly aliases: string | null // JSON
  readonly others: Members
}

export interface FieldSpec {
  readonly name: string
  readonly type: string // 'unknown' for one that the form does not offer
  readonly hasKeyword: boolean // a second field below it, for exact matches
  readonly definition?: string // JSON, of a field with more options than the form can show
}

export const EMPTY_SPEC: IndexSpec = {
  shards: 1,
  replicas: 1,
  fields: [],
  aliases: null,
  otherSettings: new Map(),
  otherMappings: new Map(),
  others: new Map(),
}

export const FIELD_TYPES = (
  'keyword text long integer short byte double float half_float scaled_float boolean date date_nanos ip ' +
  'geo_point object binary'
).split(' ')

/** Reads an index from JSON. Throws for a text that is no JSON object. */
export function readIndexSpec(json: string): IndexSpec {
  if (!isRecord(JSON.parse(json))) throw new Error('expected an object')
  const body = jsonMembers(json)
  const settings = membersOf(body.get('settings'))
  const mappings = membersOf(body.get('mappings'))
  const aliases = body.get('aliases')
  return {
    shards: countIn(settings, 'number_of_shards'),
    replicas: countIn(settings, 'number_of_replicas'),
    fields: Array.from(membersOf(mappings.get('properties')), ([name, text]) =>
      fieldOf(name, text),
    ),
    otherSettings: otherSettingsIn(settings),
    otherMappings: without(mappings, ['properties']),
    aliases: aliases !== undefined && isRecord(JSON.parse(aliases)) ? aliases : null,
    others: without(body, ['settings', 'mappings', 'aliases']),
  }
}

export function indexBody(spec: IndexSpec): string {
  const { shards, replicas, fields, otherSettings, otherMappings, aliases, others } = spec
  const counts = [
    ['number_of_shards', String(shards)],
    ['number_of_replicas', String(replicas)],
  ] as const
  const properties = new Map(fields.map((field) => [field.name, definitionOf(field)]))
  const mappings = new Map([
    ...(properties.size > 0 ? [['properties', jsonOfMembers(properties)] as const] : []),
    ...otherMappings,
  ])
  const body = new Map([
    ['settings', jsonOfMembers(new Map([...counts, ...otherSettings]))],
    ...(mappings.size > 0 ? [['mappings', jsonOfMembers(mappings)] as const] : []),
    ...(aliases === null ? [] : [['aliases', aliases] as const]),
    ...others,
  ])
  return prettyJson(jsonOfMembers(body))!
}

/** Lists what the form does not show of the index. */
export function hiddenParts({ fields, otherSettings, otherMappings, others }: IndexSpec): string[] {
  const locked = fields.filter(({ definition }) => definition !== undefined).length
  return [
    otherSettings.size > 0 &&
      `${otherSettings.size} advanced setting(s) preserved (edit in JSON tab)`,
    locked > 0 && `${locked} field(s) have advanced options (locked in form, edit in JSON tab)`,
    otherMappings.size > 0 &&
      `${otherMappings.size} mapping section(s) preserved (edit in JSON tab)`,
    others.size > 0 &&
      `${others.size} top-level key(s) preserved: ${[...others.keys()].join(', ')}`,
  ].filter((part) => part !== false)
}

const COUNTS = ['number_of_shards', 'number_of_replicas']

/** Reads a count. The cluster accepts it in a group, with a prefix or plain, and as a number or a text. */
function countIn(settings: Members, name: string): number {
  const prefixed = settings.get(`index.${name}`)
  const written =
    membersOf(settings.get('index')).get(name) ??
    (prefixed === 'null' ? undefined : prefixed) ??
    settings.get(name)
  const count: unknown = written === undefined ? undefined : JSON.parse(written)
  if (typeof count === 'number') return count
  return typeof count === 'string' && /^\d+$/.test(count) ? Number(count) : 1
}

function otherSettingsIn(settings: Members): Members {
  const others = new Map(
    without(
      settings,
      COUNTS.flatMap((name) => [name, `index.${name}`]),
    ),
  )
  const group = others.get('index')
  if (group === undefined || !isRecord(JSON.parse(group))) return others
  const rest = without(jsonMembers(group), COUNTS)
  if (rest.size > 0) others.set('index', jsonOfMembers(rest))
  else others.delete('index')
  return others
}

function fieldOf(name: string, definition: string): FieldSpec {
  const parsed: unknown = JSON.parse(definition)
  const { type: written, fields, ...options } = isRecord(parsed) ? parsed : {}
  const type = FIELD_TYPES.find((offered) => offered === written) ?? 'unknown'
  const isPlain =
    type !== 'unknown' &&
    Object.keys(options).length === 0 &&
    (fields === undefined || JSON.stringify(fields) === KEYWORD)
  return isPlain
    ? { name, type, hasKeyword: fields !== undefined }
    : { name, type, hasKeyword: false, definition }
}

function definitionOf({ type, hasKeyword, definition }: FieldSpec): string {
  if (definition !== undefined) return definition === 'null' ? '{}' : definition
  return `{"type":${JSON.stringify(type)}${hasKeyword ? `,"fields":${KEYWORD}` : ''}}`
}

const KEYWORD = '{"keyword":{"type":"keyword"}}'

/** Returns the members of a JSON object; none for anything else. */
function membersOf(json: string | undefined): Members {
  return json !== undefined && isRecord(JSON.parse(json)) ? jsonMembers(json) : new Map()
}

function without(members: Members, names: readonly string[]): Members {
  return new Map([...members].filter(([name]) => !names.includes(name)))
}
