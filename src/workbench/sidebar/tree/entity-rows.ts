// The rows of the sidebar's tree: the tables of one schema, then its other objects in sections that open.
// During a search, or where no schema can be chosen, each other schema follows in a section of its own.

import type {
  SchemaExtension,
  SchemaInfo,
  SchemaRoutine,
  SchemaSequence,
  SchemaTable,
  SchemaType,
} from '../../../shared/schema/schema-info'
import type { EntityKind } from '../../store/session/ui'
import { groupBy } from '../../base/group-by'
import { fuzzyFilter, scoresFor } from '../../ui/fuzzy-match'

const MOST_SCHEMAS_FOUND = 100 // nobody reads further, and thousands may have a table of that name

/**
 * What is left of all kinds once those of a relation are taken away, so a kind belongs either to
 * the list of tables or to a section.
 */
export type SectionKind = Exclude<EntityKind, SchemaTable['kind']>

/**
 * The Record type makes the compiler demand a label for each kind. The order of the entries
 * matters as well, since ENTITY_KIND_ORDER is read from it.
 */
export const ENTITY_KIND_LABELS: Readonly<Record<EntityKind, string>> = {
  table: 'Table',
  view: 'View',
  matview: 'Materialized View',
  foreign: 'Foreign Table',
  partitioned: 'Partitioned Table',
  function: 'Function',
  procedure: 'Procedure',
  sequence: 'Sequence',
  type: 'Type',
  extension: 'Extension',
}
export const ENTITY_KIND_ORDER = Object.keys(ENTITY_KIND_LABELS) as EntityKind[]

export const SECTION_LABELS: Readonly<Record<SectionKind, string>> = {
  function: 'Functions',
  procedure: 'Procedures',
  sequence: 'Sequences',
  type: 'Types',
  extension: 'Extensions',
}
/**
 * Object.keys keeps the order in which the labels are written, so moving a label above moves its
 * section in the tree.
 */
export const SECTION_ORDER = Object.keys(SECTION_LABELS) as SectionKind[]

/**
 * The rows form a flat list, and nesting exists just in these fields. A child follows its parent
 * directly, has level 2 and carries the parent's key; rows of the first level have null there.
 * Keys are also what the set of expanded rows holds, so they have to survive a refresh.
 */
interface RowPlace {
  readonly key: string
  readonly level: 1 | 2
  readonly parentKey: string | null
}

export interface RelationRow extends RowPlace {
  readonly type: 'relation'
  readonly table: SchemaTable
  readonly favorite: boolean
  readonly childCount: number // partitions; 0 while searching, when none is nested
  readonly expanded: boolean
}

/**
 * The count is the number of rows the section would show when open, so a closed one still tells
 * how much it holds.
 */
export interface SectionRow extends RowPlace {
  readonly type: 'section'
  readonly section: SectionKind | 'schema'
  readonly label: string
  readonly count: number
  readonly expanded: boolean
}

/** An object that has a definition but no rows. */
export type ObjectRow = RowPlace & SectionItem

type SectionItem = { readonly key: string } & (
  | { readonly type: 'routine'; readonly routine: SchemaRoutine }
  | { readonly type: 'sequence'; readonly sequence: SchemaSequence }
  | { readonly type: 'type'; readonly typeInfo: SchemaType }
  | { readonly type: 'extension'; readonly extension: SchemaExtension }
)

export type EntityRow = RelationRow | SectionRow | ObjectRow

export interface TreeChoices {
  readonly schemaName: string
  readonly kinds: ReadonlySet<EntityKind>
  readonly search: string
  readonly favorites: ReadonlySet<string> // as schema.name
  readonly expanded: ReadonlySet<string> // keys of rows
  readonly withOtherSchemas?: boolean
}

/**
 * Produces just the rows that are visible: whatever is closed adds its heading or parent row and
 * nothing more. The kinds filter sections here, but relations inside relationRows, which needs the
 * hidden ones too. Nothing in the schema is changed.
 */
export function buildEntityRows(schema: SchemaInfo, choices: TreeChoices): EntityRow[] {
  const sections = SECTION_ORDER.filter((kind) => choices.kinds.has(kind))
  return [
    ...relationRows(schema, choices),
    ...sections.flatMap((kind) => sectionRows(schema, kind, choices)),
    ...(choices.withOtherSchemas ? otherSchemaRows(schema, choices) : []),
  ]
}

/**
 * The prefix keeps a schema apart from a table or section of the same name, because all keys share
 * one set of expanded rows. EntityList uses this function to open schemas at the start, so both
 * sides must agree on the form.
 */
export function schemaKey(name: string): string {
  return `schema:${name}`
}

export function rowName(row: EntityRow): string {
  return row.type === 'section' ? row.label : row.type === 'relation' ? row.table.name : nameOf(row)
}

/**
 * A heading can be opened in any case, a relation just when it has partitions to show. During a
 * search childCount is 0, and so no relation can.
 */
export function canExpand(row: EntityRow): boolean {
  return row.type === 'section' || (row.type === 'relation' && row.childCount > 0)
}

function relationRowKey({ schema, name }: Pick<SchemaTable, 'schema' | 'name'>): string {
  return `rel:${schema}.${name}`
}

function relationRows(schema: SchemaInfo, choices: TreeChoices): RelationRow[] {
  const { schemaName, kinds, search, favorites, expanded } = choices
  // Not yet filtered by kind, because the search for parents below has to know relations whose
  // kind is hidden.
  const relations = schema.tables.filter((table) => table.schema === schemaName)
  // The check of the size saves building a string per table when there are no favourites.
  const isFavorite = (table: SchemaTable) =>
    favorites.size > 0 && favorites.has(`${table.schema}.${table.name}`)
  const row = (table: SchemaTable, childCount: number): RelationRow => {
    const key = relationRowKey(table)
    return {
      type: 'relation',
      key,
      table,
      childCount,
      level: 1,
      parentKey: null,
      favorite: isFavorite(table),
      expanded: childCount > 0 && expanded.has(key),
    }
  }
  // Both halves keep the order they came in, so the ranking of a search or the sorting by name
  // holds within the favourites and within the rest.
  const favoritesFirst = (tables: readonly SchemaTable[]) => [
    ...tables.filter(isFavorite),
    ...tables.filter((table) => !isFavorite(table)),
  ]
  const wanted = relations.filter(({ kind }) => kinds.has(kind))
  // A search gives a flat list: partitions are matched by their own names and no row gets
  // children, since a hit inside a closed parent would be invisible.
  if (search.trim() !== '') {
    return favoritesFirst(fuzzyFilter(wanted, search, ({ name }) => name)).map((table) =>
      row(table, 0),
    )
  }

  // Built from all relations of the schema, whatever their kind. When partitioned tables are
  // hidden, their partitions still have a known parent, so they disappear with it instead of
  // flooding the first level.
  const known = new Set(relations.map(relationRowKey))
  const parentOf = ({ partitionOf }: SchemaTable) => {
    // Without a parent the key is '', which is never known, as real keys begin with "rel:". A
    // parent in another schema is unknown too, and its partition then counts as a table of its
    // own.
    const key = partitionOf ? relationRowKey(partitionOf) : ''
    return known.has(key) ? key : undefined
  }
  // Groups the relations by parent in one pass. Those without a known parent gather under
  // undefined, an entry that is not read afterwards.
  const partitions = new Map<string | undefined, SchemaTable[]>()
  for (const table of relations) {
    const parent = parentOf(table)
    const siblings = partitions.get(parent)
    if (siblings) siblings.push(table)
    else partitions.set(parent, [table])
  }
  // Sorting in place is harmless here, since filter has just made a new array; the tables of the
  // schema keep their order.
  const topLevel = wanted.filter((table) => parentOf(table) === undefined).sort(byName)
  return favoritesFirst(topLevel).flatMap((table) => {
    // Children are not filtered by kind. With just partitioned tables chosen, an open events still
    // lists events_1 and events_2, although both are of the kind table.
    const children = partitions.get(relationRowKey(table)) ?? []
    const parent = row(table, children.length)
    if (!parent.expanded) return [parent]
    const nested = children
      .toSorted(byName)
      .map((child) => ({ ...row(child, 0), level: 2 as const, parentKey: parent.key }))
    return [parent, ...nested]
  })
}

function sectionRows(schema: SchemaInfo, section: SectionKind, choices: TreeChoices): EntityRow[] {
  const { schemaName, search, expanded } = choices
  const items = sectionItems(schema, section, schemaName, search)
  // An empty section has no heading, so during a search the sections without a hit vanish.
  if (items.length === 0) return []
  const key = `sec:${section}`
  // A search opens the section regardless of what the user chose, but expanded itself is not
  // touched, so the former state returns when the search is cleared.
  const heading: SectionRow = {
    type: 'section',
    key,
    section,
    level: 1,
    parentKey: null,
    label: SECTION_LABELS[section],
    count: items.length,
    expanded: search.trim() !== '' || expanded.has(key),
  }
  if (!heading.expanded) return [heading]
  return [heading, ...items.map((item) => ({ ...item, level: 2 as const, parentKey: key }))]
}

/**
 * Adds the schemas besides the chosen one, each as a heading with its relations; functions and
 * other objects are left out. A schema can be found in two ways: by its name, which must contain
 * the search text, or by a table in it that matches fuzzily and is of a chosen kind.
 */
function otherSchemaRows(schema: SchemaInfo, choices: TreeChoices): EntityRow[] {
  const wanted = choices.search.trim().toLowerCase()
  const others = schema.schemas.filter(({ name }) => name !== choices.schemaName)
  // Grouped once up front, so that no schema has to go through the tables of all the others.
  const tablesOf = groupBy(schema.tables, (table) => table.schema)
  const scoreOf = scoresFor(choices.search)
  const isFound = ({ name, kind }: SchemaTable) =>
    choices.kinds.has(kind) && scoreOf(name) !== undefined
  const isCalledSo = ({ name }: { name: string }) => name.toLowerCase().includes(wanted)
  // Decides who matches before any row is built, and some stops at the first hit. Building rows
  // for thousands of schemas on each letter typed would cost far more.
  const matching =
    wanted === ''
      ? others
      : others.filter((one) => isCalledSo(one) || tablesOf.get(one.name)?.some(isFound) === true)
  // The limit holds just for a search; without one, each schema is listed. If 250 match, 100 are
  // listed and the last row counts the other 150.
  const isCut = wanted !== '' && matching.length > MOST_SCHEMAS_FOUND
  // Puts the schemas found by name in front, so that the cut falls on those found by a table
  // first. It is a function because the order is needed only when there is a cut; otherwise the
  // schemas stay in their own order.
  const calledSoFirst = () => [
    ...matching.filter(isCalledSo),
    ...matching.filter((one) => !isCalledSo(one)),
  ]
  const listed = isCut ? calledSoFirst().slice(0, MOST_SCHEMAS_FOUND) : matching
  const rows = listed.flatMap(({ name }) => {
    // A copy of the schema that holds just these tables, so relationRows can be reused without
    // scanning the whole database again for each schema.
    const own = { ...schema, tables: tablesOf.get(name) ?? [] }
    const found = relationRows(own, { ...choices, schemaName: name })
    // Who searches for a schema by its name wants to see all that it holds.
    const isNamed = name.toLowerCase().includes(wanted)
    // Clearing the search makes relationRows return the usual tree in place of the ranked hits.
    // Without a search, found is that tree already.
    const tables =
      isNamed && wanted !== ''
        ? relationRows(own, { ...choices, schemaName: name, search: '' })
        : found
    const isEmpty = own.tables.length === 0
    // A schema without tables is kept if its name matches, which is also the case when nothing is
    // searched, since every name includes ''. One that has tables, but none of a chosen kind, is
    // left out.
    if (tables.length === 0 && !(isNamed && isEmpty)) return []
    const key = schemaKey(name)
    // Opens by itself just when a table matched. If the name alone matched, the heading shows the
    // count and stays closed unless the user had opened it: "OLD" finds the schema old but none of
    // its tables.
    const heading: SectionRow = {
      type: 'section',
      section: 'schema',
      key,
      level: 1,
      parentKey: null,
      label: name,
      count: tables.length,
      expanded: (wanted !== '' && found.length > 0) || choices.expanded.has(key),
    }
    if (!heading.expanded) return [heading]
    // The rows come from relationRows with level 1 and no parent; both are replaced here, so that
    // they hang under the heading of the schema.
    return [heading, ...tables.map((row) => ({ ...row, level: 2 as const, parentKey: key }))]
  })
  const left = matching.length - listed.length
  return left === 0 ? rows : [...rows, moreSchemas(left)]
}

/** Says that a longer search would find more. */
function moreSchemas(count: number): SectionRow {
  return {
    type: 'section',
    section: 'schema',
    key: 'more-schemas',
    level: 1,
    parentKey: null,
    label: 'More schemas: type more letters',
    count,
    expanded: false,
  }
}

function sectionItems(
  schema: SchemaInfo,
  section: SectionKind,
  schemaName: string,
  search: string,
): SectionItem[] {
  return fuzzyFilter(allItems(schema, section, schemaName), search, nameOf)
}

function allItems(schema: SchemaInfo, section: SectionKind, schemaName: string): SectionItem[] {
  const isHere = (object: { schema: string }) => object.schema === schemaName
  switch (section) {
    case 'function':
    case 'procedure':
      // The key uses the oid, since overloaded routines share schema and name and would otherwise
      // collide. Functions and procedures come from the same list and are told apart by kind.
      return schema.routines
        .filter((routine) => isHere(routine) && routine.kind === section)
        .map((routine) => ({ type: 'routine', key: `fn:${routine.oid}`, routine }))
    case 'sequence':
      return schema.sequences.filter(isHere).map((sequence) => ({
        type: 'sequence',
        sequence,
        key: `seq:${sequence.schema}.${sequence.name}`,
      }))
    case 'type':
      return schema.types.filter(isHere).map((typeInfo) => ({
        type: 'type',
        typeInfo,
        key: `type:${typeInfo.schema}.${typeInfo.name}`,
      }))
    case 'extension': // belongs to the whole database, whatever schema it lives in
      return schema.extensions.map((extension) => ({
        type: 'extension',
        extension,
        key: `ext:${extension.name}`,
      }))
  }
}

/**
 * No default branch on purpose of the type check: with a new type of item, the compiler reports
 * that a path returns no string.
 */
function nameOf(item: SectionItem): string {
  switch (item.type) {
    case 'routine':
      return item.routine.name
    case 'sequence':
      return item.sequence.name
    case 'type':
      return item.typeInfo.name
    case 'extension':
      return item.extension.name
  }
}

/**
 * One collator is kept for all comparisons, because setting one up is costly compared with using
 * it. Its compare is bound to it and may be taken out like this. Names are sorted as a reader
 * expects: "apple" before "Zebra", where plain string comparison puts capitals first.
 */
const { compare } = new Intl.Collator()
const byName = (a: SchemaTable, b: SchemaTable) => compare(a.name, b.name)
