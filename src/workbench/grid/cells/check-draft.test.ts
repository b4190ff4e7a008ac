import { expect, test } from 'vitest'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { enumLabelsFor, smartEditorKind, typeOfValue, type SmartEditorKind } from './cell-type'
import { checkDraft, valueFault } from './check-draft'

const mood = { name: 'mood', kind: 'enum' } as const
const schema = {
  types: [
    { ...mood, schema: 'public', values: ['calm', 'tense'] },
    { ...mood, schema: 'other', values: ['tense', 'glad'] },
  ],
} as unknown as SchemaInfo

test.each<[string, SmartEditorKind]>([
  ['_int4', 'array'],
  ['mood[]', 'array'],
  ['JSONB', 'json'],
  ['timestamp(6) with time zone', 'timestamptz'],
  ['time', 'time'],
  ['public.MOOD', 'enum'],
  ['numeric(10,2)', 'text'],
  ['character varying', 'text'],
])('%s is edited as %s', (type, kind) => {
  expect(smartEditorKind(type, enumLabelsFor(schema, type))).toBe(kind)
})

test.each<[SmartEditorKind, string | null, SmartEditorKind]>([
  ['bool', 'f', 'text'], // as some programs keep it in SQLite, where "false" would be another value
  ['bool', 'TRUE', 'bool'],
  ['bool', '0', 'bool'],
  ['bool', null, 'bool'],
  ['bytea', '\\x00ff', 'bytea'],
])('in a column of the kind %s, %j is edited as %s', (kind, text, expected) => {
  const type = { kind, name: kind, checkedAs: kind, labels: undefined, isSetByServer: false }
  expect(typeOfValue(type, text).kind).toBe(expected)
})

test('of two enums with one name, the labels of both are taken', () => {
  expect(enumLabelsFor(schema, 'mood[]')).toEqual(['calm', 'tense', 'glad'])
  expect(enumLabelsFor(schema, 'other.mood')).toEqual(['tense', 'glad'])
  expect(enumLabelsFor(schema, 'int4')).toBeUndefined()
})

test.each<[SmartEditorKind, string, string | null, object]>([
  ['json', 'jsonb', '{', { error: 'Invalid JSON: Unexpected end of JSON (line 1, column 2)' }],
  ['array', 'int4[]', '{1,x}', { error: 'Element 2: Expected a whole number' }],
  ['array', 'int4[]', '{1,2', { warning: 'Edited as text (not an array literal).' }],
  ['array', 'mood[]', '{calm,NULL}', {}],
  ['array', 'float8[]', '{1.5,-inf}', {}],
  ['enum', 'mood', 'Calm', { error: '"Calm" is not one of the enum labels' }],
  ['bool', 'bool', 'maybe', { error: 'Expected true or false' }],
  ['date', 'date', ' ', { warning: 'Empty — use NULL to clear the value.' }],
  ['time', 'time with time zone', '10:00+05', {}],
  ['time', 'time', '10:00+05', { warning: expect.stringContaining('Not a recognised time') }],
  ['uuid', 'uuid', 'x', { warning: 'Not a UUID — the server will reject it.' }],
  ['uuid', 'uuid', '', {}],
  ['json', 'json', null, {}],
])('%s %s %j', (kind, type, draft, expected) => {
  expect(checkDraft(kind, type, enumLabelsFor(schema, type), draft)).toEqual(expected)
})

// What the grid marks before it is sent, and what it leaves to the server.
test.each([
  ['int4', ['+12', '99999999999'], ['1.5', '', 'x']],
  ['numeric', ['.5', '5.', '1e-3', '-Infinity', 'inf', 'nan'], ['info', '1,5']],
  ['bool', [' YES ', 'f'], ['2']],
  ['uuid', ['a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'], ['{a0eebc99}']],
  ['date', ['2024-02-29', 'tomorrow', '29 Feb 2024'], ['2023-02-29']],
  ['text', ['', 'x'], []],
])('%s', (name, taken, refused) => {
  const type = {
    kind: smartEditorKind(name),
    name,
    checkedAs: name,
    labels: undefined,
    isSetByServer: false,
  }
  expect(taken.filter((text) => valueFault(type, text) !== undefined)).toEqual([])
  expect(refused.filter((text) => valueFault(type, text) === undefined)).toEqual([])
})
