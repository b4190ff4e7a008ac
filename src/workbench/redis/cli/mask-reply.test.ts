/*
 * Checks what maskReply and maskCommand leave visible to an audience. The rows pair a command and
 * its reply with a pattern for what may be shown.
 */
import { expect, test } from 'vitest'
import { sensitiveKindByName } from '../../../shared/masking/sensitive-name'
import { isEmail } from '../../../shared/masking/sensitive-values'
import { maskCommand, maskReply } from './mask-reply'

/**
 * Has the 64 hexadecimal digits that the pattern for password hashes asks for; with fewer, the ACL
 * LIST row would show it.
 */
const HASH = '580cd9e3d67197b7d3d93ad623b999e847036441ea85495c390584502e2459da'

/**
 * maskReply passes the words after the command's name, and the item before the value, as the name.
 * So in the first row "password" in item 3 hides item 4, both lines of it, while "Ada" after
 * "name" stays.
 */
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
  ['CONFIG GET *', '  1) masterauth\n  2) Ulm', /masterauth\n {2}2\) •••$/],
  ['SLOWLOG GET', '  1) info\n  2) 10.0.0.1:50', /info\n {2}2\) •••$/],
  ['KEYS *', '  1) password\n  2) user:1', /user:1$/],
  [
    'CLIENT LIST',
    'id=3 addr=10.0.0.1:50 laddr=10.0.0.2:6379 name=',
    /^id=3 addr=••• laddr=••• name=$/,
  ],
  ['ACL LIST', `  1) user ada on #${HASH} ~a:* +get`, /^ {2}1\) user ada on #••• ~a:\* \+get$/],
  [
    'acl getuser ada',
    `  3) passwords\n  4)   1) ${HASH}\n  5) commands`,
    /4\) {3}1\) •••\n.*ands$/,
  ],
  ['ACL LOG', '  1) client-info\n  2) id=3 addr=10.0.0.1:50 name=', /2\) id=3 addr=••• name=$/],
  ['ACL GENPASS 32', 'dd721260', /^•••$/],
])('%s: %j', (command, reply, shown) => {
  expect(maskReply(command, reply, mask)).toMatch(shown)
})

test('a command that holds a password is shown by its name', () => {
  const shown = ['ACL SETUSER ada on >hunter2', 'auth hunter2', 'GET user:1'].map(maskCommand)
  expect(shown).toEqual(['ACL •••', 'auth •••', 'GET user:1'])
})
