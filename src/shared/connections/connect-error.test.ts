import { expect, test } from 'vitest'
import { connectErrorMessage, readConnectError } from './connect-error'

const diagnosis = {
  cause: 'auth',
  title: 'Wrong password',
  detail: 'The server refused me.',
  fixes: ['Type it again'],
  raw: 'FATAL: ]] \n[[ketrel-diagnosis: 28P01',
}

test.each<[string, object]>([
  [connectErrorMessage(diagnosis), { text: 'Wrong password. The server refused me.', diagnosis }],
  ['connection refused', { text: 'connection refused', diagnosis: null }],
  ['refused\n[[ketrel-diagnosis:{"cause":1}]]', { text: 'refused', diagnosis: null }],
])('reads %j', (message, read) => {
  expect(readConnectError(new Error(message))).toEqual(read)
})
