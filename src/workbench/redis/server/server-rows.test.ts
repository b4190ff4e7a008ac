import { expect, test } from 'vitest'
import { clientRows, configRows, infoRows } from './server-rows'

test('the replies of a server as rows', () => {
  const info =
    'early:1\r\n# Server\r\nredis_version:7.2.4\r\n\r\n# Replication\nrole:master:x\n:odd\nodd'
  expect(infoRows(info)).toEqual([
    ['', 'early', '1'],
    ['Server', 'redis_version', '7.2.4'],
    ['Replication', 'role', 'master:x'],
  ])
  expect(clientRows('id=6 addr=[::1]:5 name= db=0 age=3 idle=0 flags=N cmd=client|list\n')).toEqual(
    [['6', '[::1]:5', '', '', '0', '3', '0', 'client|list', 'N']],
  )
  expect(configRows(['timeout', '0', 'save', '', 'rest'])).toEqual([
    ['save', ''],
    ['timeout', '0'],
  ])
  expect([infoRows(null), clientRows(null), configRows(null)]).toEqual([[], [], []])
})
