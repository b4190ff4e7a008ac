import { expect, test } from 'vitest'
import { LineRing } from './line-ring'

test('the newest whole lines are kept, and an endless one is cut', () => {
  const ring = new LineRing(2)
  ring.push('one\ntw', '> ')
  ring.push('o\r\nthree\nfo', '> ')
  expect(ring.text()).toBe('> two\n> three\nfo')
  ring.push('x'.repeat(8_200), '> ')
  expect(ring.text()).toBe(`> three\n> fo${'x'.repeat(8_190)}…`)
})
