import { expect, test } from 'vitest'
import { newKeyOp, type NewKeyForm } from './new-key'

const empty: NewKeyForm = {
  key: 'k',
  keyType: 'string',
  value: '',
  field: '',
  score: '',
  expiry: ' ',
}

test.each<[Partial<NewKeyForm>, object | null]>([
  [{}, { kind: 'createKey', key: 'k', keyType: 'string', value: '' }],
  [{ expiry: ' 90 ' }, { ttlSeconds: 90 }],
  [{ key: '' }, null],
  [{ expiry: '5.5' }, null],
  [{ expiry: '0' }, null],
  [{ expiry: '-3' }, null],
  [{ keyType: 'hash' }, null],
  [{ keyType: 'stream', field: 'f' }, { field: 'f' }],
  [{ keyType: 'zset' }, { score: 0 }],
  [{ keyType: 'zset', score: 'ten' }, null],
  [{ keyType: 'json' }, null],
  [{ keyType: 'json', value: '42' }, { value: '42' }],
])('%o', (change, op) => {
  const found = newKeyOp({ ...empty, ...change })
  if (op) expect(found).toMatchObject(op)
  else expect(found).toBeNull()
})
