// The tabs of a connection as a document that outlives the page: what is written of them, and how they
// come back. Results, run states and selections stay behind.

import { z } from 'zod'
import { looksLikeSecret } from '../../../shared/redaction/redact-secrets'
import { SavedTableFilter, SavedTableSort } from '../../../shared/settings/saved-query'
import { isSecretVariable, SavedVariableValue } from '../../../shared/settings/variable-values'
import { entryWithoutSecrets } from '../stored/os-library'
import { holdsPassword } from '../stored/cli-history'
import {
  createEmptyTab,
  createTableTab,
  viewToRemember,
  type OsTypedRequest,
  type TabKind,
  type TabViewMode,
  type WorkbenchTab,
} from '../session/workbench-tab'

/** A longer SQL text would take a tenth of all that the page may store. */
export const MAX_SQL_CHARS = 512 * 1024

/** The screens of Redis that have a field to type into. */
const TYPED_KINDS = [
  'redis-cli',
  'redis-key',
  'redis-pubsub',
  'redis-analyze',
] as const satisfies readonly TabKind[]

const OPENSEARCH_KINDS = [
  'os-index',
  'os-search',
  'os-sql',
  'os-console',
] as const satisfies readonly TabKind[]

const viewModes: readonly TabViewMode[] = ['data', 'structure', 'definition']

// A tab comes back if its text or its table does; of the rest, what cannot be read takes its default.
const PersistedTab = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('sql'),
    title: z.string(),
    sql: z.string(),
    cleanSql: z.string().optional().catch(undefined),
    fileName: z.string().optional().catch(undefined),
    workspaceFile: z
      .object({
        workspaceId: z.string(),
        root: z.string(),
        path: z.string(),
        rev: z.string(),
        description: z.string().optional(),
        connection: z.string().optional(),
      })
      .optional()
      .catch(undefined),
    queryVars: z.record(z.string(), SavedVariableValue).optional().catch(undefined),
    typedVars: z.array(z.string()).optional().catch(undefined),
  }),
  z.object({
    kind: z.literal('table'),
    title: z.string(),
    tableSchema: z.string(),
    tableName: z.string(),
    filters: z.array(SavedTableFilter).catch([]),
    tableSort: z.array(SavedTableSort).catch([]),
    viewMode: z.enum(viewModes).catch('data'),
    pageSize: z.int().min(1).optional().catch(undefined),
  }),
  z.object({
    kind: z.enum(TYPED_KINDS),
    title: z.string(),
    redisTyped: z.string(),
    redisKey: z.string().optional(),
    redisDb: z.int().optional(),
    redisChannel: z.string().optional(),
    redisPattern: z.boolean().optional(),
  }),
  z.object({
    kind: z.enum(OPENSEARCH_KINDS),
    title: z.string(),
    osIndex: z.string().optional(),
    osQueryString: z.string().optional(),
    osBody: z.string().optional(),
    osView: z.enum(['discover', 'dsl']).optional().catch(undefined),
    osSql: z.string().optional(),
    osRequest: z
      .object({ method: z.string(), path: z.string(), body: z.string() })
      .optional()
      .catch(undefined),
  }),
])
export type PersistedTab = z.infer<typeof PersistedTab>

const Strip = z.object({
  v: z.literal(1),
  activeIndex: z.int().catch(0),
  tabs: z.array(z.unknown()),
})

export interface PersistedTabStrip {
  readonly v: 1
  readonly activeIndex: number
  readonly tabs: readonly PersistedTab[]
}

/** Whether the stored strip can hold this tab. */
export function isPersistable(tab: WorkbenchTab, maxSqlChars = MAX_SQL_CHARS): boolean {
  if (tab.kind === 'sql') return tab.sql.length <= maxSqlChars
  if (tab.kind === 'table') return !!tab.tableSchema && !!tab.tableName
  if (isOpenSearchKind(tab.kind)) {
    const { osQueryString = '', osBody = '', osSql = '', osRequest } = tab
    if (osRequest && osRequest.body.length > maxSqlChars) return false
    const typed = [osQueryString, osBody, osSql]
    return !typed.some((text) => text.length > maxSqlChars || looksLikeSecret(text))
  }
  const { kind, redisTyped = '', redisKey = '', redisChannel = '' } = tab
  const typed = [redisTyped, redisKey, redisChannel]
  const isSecret = kind === 'redis-cli' ? holdsPassword : looksLikeSecret
  const isWorthIt = kind === 'redis-pubsub' || redisTyped.trim() !== ''
  return (
    isTypedKind(kind) &&
    isWorthIt &&
    !typed.some((text) => text.length > maxSqlChars || isSecret(text))
  )
}

function isTypedKind(kind: TabKind): kind is (typeof TYPED_KINDS)[number] {
  return TYPED_KINDS.some((typed) => typed === kind)
}

function isOpenSearchKind(kind: TabKind): kind is (typeof OPENSEARCH_KINDS)[number] {
  return OPENSEARCH_KINDS.some((typed) => typed === kind)
}

export function serializeTabs(
  tabs: readonly WorkbenchTab[],
  activeTabId: string,
): PersistedTabStrip {
  return serializeTabsIndexed(tabs, activeTabId).data
}

/** `indexById` is the place in the document of each tab that was written. */
export function serializeTabsIndexed(
  tabs: readonly WorkbenchTab[],
  activeTabId: string,
  maxSqlChars = MAX_SQL_CHARS,
): { data: PersistedTabStrip; indexById: ReadonlyMap<string, number> } {
  const written = tabs.filter((tab) => isPersistable(tab, maxSqlChars))
  const indexById = new Map(written.map(({ id }, index) => [id, index]))
  const activeIndex = indexById.get(activeTabId) ?? 0
  return { data: { v: 1, activeIndex, tabs: written.map(persistedTab) }, indexById }
}

export function isValidPersistedTab(entry: unknown): boolean {
  return PersistedTab.safeParse(entry).success
}

/** Undefined when no tab can be read. */
export function parsePersistedTabs(document: unknown): PersistedTabStrip | undefined {
  const strip = Strip.safeParse(document).data
  if (!strip) return undefined
  const entries = strip.tabs.map((entry) => PersistedTab.safeParse(entry).data)
  const tabs = entries.filter((entry) => entry !== undefined)
  if (tabs.length === 0) return undefined
  const active = entries[strip.activeIndex]
  return { v: 1, activeIndex: active ? tabs.indexOf(active) : 0, tabs }
}

/** The same tabs with new ids, in the same order. */
export function restoreTabs(
  { tabs, activeIndex }: PersistedTabStrip,
  defaultPageSize: number,
): { tabs: WorkbenchTab[]; activeTabId: string | undefined } {
  const restored = tabs.map((entry) => restoredTab(entry, defaultPageSize))
  return { tabs: restored, activeTabId: (restored[activeIndex] ?? restored[0])?.id }
}

/** The request without a body that may hold a secret. To look for one at each key would slow down the typing. */
function requestToKeep({ method, path, body }: OsTypedRequest): OsTypedRequest {
  return {
    method,
    path,
    body: entryWithoutSecrets({ kind: 'console', method, path, text: body }).text,
  }
}

function persistedTab(tab: WorkbenchTab): PersistedTab {
  const { kind, title, sql, cleanSql, fileName, tableSchema, tableName } = tab
  if (isTypedKind(kind)) {
    const { redisTyped = '', redisKey, redisDb, redisChannel, redisPattern } = tab
    return { kind, title, redisTyped, redisKey, redisDb, redisChannel, redisPattern }
  }
  if (isOpenSearchKind(kind)) {
    const { osIndex, osQueryString, osBody, osView, osSql, osRequest } = tab
    const request = osRequest && requestToKeep(osRequest)
    return { kind, title, osIndex, osQueryString, osBody, osView, osSql, osRequest: request }
  }
  if (tab.kind === 'sql') {
    const { workspaceFile, queryVars = {}, typedVars = [] } = tab
    // The file of the team holds the values too, and the next save must not empty them there.
    const values = { queryVars: withoutSecretValues(queryVars), typedVars: [...typedVars] }
    const ofTeam = workspaceFile && { workspaceFile, ...values }
    return {
      kind: 'sql',
      title,
      sql,
      ...(cleanSql && { cleanSql }),
      ...(fileName && { fileName }),
      ...ofTeam,
    }
  }
  const { filters, tableSort } = viewToRemember(tab)
  return {
    kind: 'table',
    title,
    tableSchema: tableSchema ?? '',
    tableName: tableName ?? '',
    filters: [...filters],
    tableSort: [...tableSort],
    viewMode: tab.viewMode,
    pageSize: tab.pageSize,
  }
}

function withoutSecretValues(values: NonNullable<WorkbenchTab['queryVars']>) {
  return Object.fromEntries(Object.entries(values).filter(([name]) => !isSecretVariable(name)))
}

function restoredTab(entry: PersistedTab, defaultPageSize: number): WorkbenchTab {
  if (entry.kind === 'sql') {
    const { title, sql, cleanSql = '', fileName, workspaceFile, queryVars } = entry
    // Earlier versions didn't note whose the values are, and one of the user's must not change unseen.
    const { typedVars = Object.keys(queryVars ?? {}) } = entry
    return {
      ...createEmptyTab(defaultPageSize, title),
      sql,
      cleanSql,
      ...(fileName && { fileName }),
      ...(workspaceFile && { workspaceFile }),
      ...(queryVars && { queryVars, typedVars }),
    }
  }
  if (entry.kind !== 'table') return { ...createEmptyTab(defaultPageSize), ...entry }
  const { title, tableSchema, tableName, filters, tableSort, viewMode, pageSize } = entry
  const tab = createTableTab(pageSize ?? defaultPageSize, tableSchema, tableName)
  return { ...tab, title: title || tab.title, filters, tableSort, viewMode }
}
