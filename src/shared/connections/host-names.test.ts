import { expect, test } from 'vitest'
import { hostNames } from './host-names'

test.each([
  ['db.example.com', ['db.example.com']],
  ['a:7000, b:7001', ['a', 'b']],
  ['sentinel://me:secret@h1,[::1]:26380/master', ['h1', '::1']],
  ['https://search.example.com:9200/path', ['search.example.com']],
  ['2001:db8::7', ['2001:db8::7']],
])('%s names %j', (field, names) => expect(hostNames(field)).toEqual(names))
