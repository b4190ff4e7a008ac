/*
 * Pins down what a tile shows for the results of its checks, and which findings the attention list
 * picks and in what order. Both tests build their input with one helper that turns bare statuses
 * into a whole check result.
 */
import { expect, test } from 'vitest'
import type { HealthCheckResult, HealthStatus } from '../result/health-result'
import { attentionList } from './attention-list'
import { tileState } from './health-tiles'

function result(summary: string, ...found: HealthStatus[]): HealthCheckResult {
  const findings = found.map((status, at) => ({
    id: `${summary}${at}`,
    status,
    title: `${summary} ${at}`,
    evidence: '',
  }))
  // Goes through the statuses from worst to best and takes the first that occurs; without findings
  // the result is ok.
  const status = (['crit', 'warn', 'unknown', 'ok'] as const).find((one) => found.includes(one))
  return { status: status ?? 'ok', summary, findings }
}

test.each<[string, HealthCheckResult[], ReturnType<typeof tileState>]>([
  ['waits for all of its checks', [result('one')], undefined],
  ['of healthy checks', [result('one', 'ok'), result('two')], { status: 'ok', summary: 'one' }],
  [
    'counts what is not healthy',
    [result('one', 'ok'), result('two', 'warn', 'warn')],
    { status: 'warn', summary: '2 to review' },
  ],
  [
    'says which check could not run',
    [result('one'), result('timed out', 'unknown')],
    { status: 'unknown', summary: 'timed out' },
  ],
])('a tile %s', (_name, [first, second], state) => {
  // With no second result its key is left out altogether, so the tile still waits for it.
  const results = { first, ...(second && { second }) }
  expect(tileState(['first', 'second'], results)).toEqual(state)
})

test('the worst findings come first, and those of checks that could not run never', () => {
  // Key b stands before a on purpose: the expected order follows the list of checks, not these
  // keys. The eleven findings of a overflow the list, which ends at eight, so the warning of b no
  // longer fits.
  const results = {
    b: result('b', 'warn', 'crit', 'ok'),
    a: result('a', 'warn', 'crit', ...Array<HealthStatus>(9).fill('warn')),
    c: result('c', 'unknown'),
  }
  const list = attentionList([{ id: 'a' }, { id: 'b' }, { id: 'c' }], results)
  expect(list.map(({ title }) => title)).toEqual([
    'a 1',
    'b 1',
    'a 0',
    'a 2',
    'a 3',
    'a 4',
    'a 5',
    'a 6',
  ])
})
