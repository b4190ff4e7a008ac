/*
 * Checks which fields errorInfoOf takes from a thrown value, and that an error rebuilt from them
 * yields the same fields again.
 */
import { expect, test } from 'vitest'
import { errorInfoOf } from './error-info'

// An empty sqlState or a NaN statusCode counts as absent, so the next place is asked: NaN leads on
// to meta.statusCode, 404. The number 42 becomes the text '42' as a code, but the text '42' is no
// errno and drops out.
test.each<[unknown, object | undefined]>([
  [undefined, undefined],
  ['ECONNRESET', undefined],
  [new Error('no codes'), undefined],
  [new TypeError('x'), { name: 'TypeError' }],
  [{ code: 42, errno: '42' }, { code: '42' }],
  [{ code: 'x'.repeat(300) }, { code: 'x'.repeat(200) }],
  [{ sqlState: '42P01', sqlstate: '00000' }, { sqlstate: '42P01' }],
  [{ sqlState: '', sqlstate: '42P01' }, { sqlstate: '42P01' }],
  [{ status: 503, meta: { statusCode: 404 } }, { status: 503 }],
  [{ statusCode: Number.NaN, meta: { statusCode: 404 } }, { status: 404 }],
  [{ hostKey: 'changed', source: 'disk', meta: null }, { hostKey: 'changed' }],
])('%o carries %o', (thrown, info) => {
  expect(errorInfoOf(thrown)).toEqual(info)
  // The application rebuilds the error with these fields, and they are read once more from it.
  if (info) expect(errorInfoOf(Object.assign(new Error('again'), info))).toEqual(info)
})
