import { expect, test } from 'vitest'
import { lastingPath } from './lasting-node'

test.each([
  ['/opt/homebrew/Cellar/node/24.1.0/bin/node', '/opt/homebrew/opt/node/bin/node'],
  ['/usr/local/Cellar/node@22/22.9.0_1/bin/node', '/usr/local/opt/node@22/bin/node'],
  ['/usr/bin/node', '/usr/bin/node'],
  ['C:\\Program Files\\nodejs\\node.exe', 'C:\\Program Files\\nodejs\\node.exe'],
])('%s stays as %s', (program, lasting) => expect(lastingPath(program)).toBe(lasting))
