import { expect, test } from 'vitest'
import { sensitiveKindByName } from '../../../shared/masking/sensitive-name'
import { isEmail } from '../../../shared/masking/sensitive-values'
import { maskReply } from './mask-reply'

const mask = (name: string, text: string) =>
  sensitiveKindByName(name) || isEmail(text) ? '•••' : text

test.each([
  [
    'HGETALL user:1',
    '  1) name\n  2) Ada\n  3) password\n  4) hun\nter2',
    /Ada\n.*password\n.*•••$/,
  ],
  ['hget user:1 password', 'hunter2', /^•••$/],
  ['GET "session:token"', 'abc', /^•••$/],
  ['GET user:1', 'ada@x.org', /^•••$/],
  ['GET greeting', 'Hello\n1) you', /^Hello\n1\) you$/],
  ['HSCAN user:1 0', '  1) 0\n  2)   1) token\n  2) abc', /token\n {2}2\) •••$/],
  ['HVALS user:1', '  1) hunter2\n  2) Ulm', /^ {2}1\) •••\n {2}2\) •••$/],
  ['KEYS *', '  1) password\n  2) user:1', /user:1$/],
  [
    'CLIENT LIST',
    'id=3 addr=10.0.0.1:50 laddr=10.0.0.2:6379 name=',
    /^id=3 addr=••• laddr=••• name=$/,
  ],
])('%s: %j', (command, reply, shown) => {
  expect(maskReply(command, reply, mask)).toMatch(shown)
})
