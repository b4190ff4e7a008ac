// Reads the stored settings so that no single one can keep Ketrel from starting. A value that this
// version does not accept is replaced by its default; in a map or a list, only the bad entry is
// left out. What was stored stays until the user changes it.

import { z } from 'zod'
import { isRecord } from '../is-record'
import { SettingsShape } from './settings-shape'

export interface BrokenSetting {
  readonly path: readonly (string | number)[] // the setting's key, then the way to the entry
  readonly stored: unknown
}

export interface ReadSettings {
  readonly settings: SettingsShape
  readonly broken: readonly BrokenSetting[]
}

/**
 * Stands for a tunnel that cannot be read. Without one the connection would lead to another server, which has the
 * same address seen from here.
 */
const UNREAD_TUNNEL = {
  host: 'unreadable.invalid',
  port: 22,
  user: 'unreadable',
  privateKeyPath: '',
  useAgent: false,
}

// How an unreadable entry is read where leaving it out would take a protection away.
const READ_AS: Partial<Record<string, unknown>> = {
  connectionTags: 'prod',
  connectionSsh: UNREAD_TUNNEL,
}

export function isUnreadTunnel({ host }: { readonly host: string }): boolean {
  return host === UNREAD_TUNNEL.host
}

/** `connectionIds` are those of the saved connections. */
export function readSettings(
  stored: Readonly<Record<string, unknown>>,
  connectionIds: () => readonly string[] = () => [],
): ReadSettings {
  const broken: BrokenSetting[] = []
  const readable = Object.entries(SettingsShape.shape).flatMap(([key, schema]) => {
    const value = stored[key]
    if (value === undefined) return []
    const read = readPart(schema, value, [key], broken)
    if (read !== undefined) return [[key, read] as const]
    if (key in READ_AS) {
      return [[key, Object.fromEntries(connectionIds().map((id) => [id, READ_AS[key]]))] as const]
    }
    return schema instanceof z.ZodCatch ? [[key, value] as const] : [] // which has its own default for it
  })
  return { settings: SettingsShape.parse(Object.fromEntries(readable)), broken }
}

/** Adds the entries that could not be read to the new value of a setting, so that saving it does not lose them. */
export function withUnreadEntries(
  key: string,
  value: unknown,
  broken: readonly BrokenSetting[],
): unknown {
  const whole = { [key]: structuredClone(value) }
  for (const { path, stored } of broken) {
    if (path[0] !== key || path.length < 2) continue
    const name = path.at(-1)!
    const holder = holderOf(whole, path)
    if (Array.isArray(holder)) holder.push(stored)
    else if (isSame(holder[name], READ_AS[key])) holder[name] = stored
  }
  return whole[key]
}

/**
 * Reads a setting or one of its entries, and adds what cannot be read to `broken`. Undefined when nothing can be read.
 */
function readPart(
  schema: z.core.$ZodType,
  value: unknown,
  path: BrokenSetting['path'],
  broken: BrokenSetting[],
): unknown {
  const inner = withoutDefault(schema)
  const readEntry = (entry: z.core.$ZodType, name: string | number, stored: unknown) => {
    const read = readPart(entry, stored, [...path, name], broken)
    return read === undefined ? [] : [[name, read] as const]
  }
  if (inner instanceof z.ZodRecord && isRecord(value)) {
    const entries = Object.entries(value)
    return Object.fromEntries(
      entries.flatMap(([name, entry]) => readEntry(inner.valueType, name, entry)),
    )
  }
  if (inner instanceof z.ZodArray && Array.isArray(value)) {
    return value.flatMap((item, index) =>
      readEntry(inner.element, index, item).map(([, read]) => read),
    )
  }
  if (z.safeParse(inner, value).success) return value
  broken.push({ path, stored: value })
  return path.length === 2 ? READ_AS[path[0]!] : undefined
}

function withoutDefault(schema: z.core.$ZodType): z.core.$ZodType {
  const hasDefault =
    schema instanceof z.ZodCatch ||
    schema instanceof z.ZodDefault ||
    schema instanceof z.ZodPrefault ||
    schema instanceof z.ZodOptional
  return hasDefault ? withoutDefault(schema.unwrap()) : schema
}

type Holder = Record<string | number, unknown>

/** The map or list that holds an entry, which is made anew when its last readable entry is gone. */
function holderOf(whole: Holder, path: BrokenSetting['path']): Holder {
  return path.slice(0, -1).reduce<Holder>((holder, name, level) => {
    holder[name] ??= typeof path[level + 1] === 'number' ? [] : {}
    return holder[name] as Holder
  }, whole)
}

function isSame(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other)
}
