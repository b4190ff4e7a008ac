/*
 * Checks when a connection's schema may go to the AI: the general switch beats shared rows,
 * sharing rows lifts the block on production, and without a connection the answer is no.
 */
import { expect, test } from 'vitest'
import { isAiSchemaAllowed } from './ai-sharing'

const prod = { connectionTags: { a: 'prod' as const } }

test.each([
  ['by default', {}, true],
  ['once it is turned off', { aiSendSchema: false, connectionAiRowData: { a: true } }, false],
  ['in production', prod, false],
  ['in production that shares its rows', { ...prod, connectionAiRowData: { a: true } }, true],
])('the schema may leave %s: %s', (_, settings, expected) => {
  const all = { connectionTags: {}, ...settings }
  expect(isAiSchemaAllowed('a', all)).toBe(expected)
  expect(isAiSchemaAllowed(undefined, all)).toBe(false)
})
