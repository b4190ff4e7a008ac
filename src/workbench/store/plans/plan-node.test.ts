/*
 * Pins the arithmetic on plan steps. Rows and times come per loop, so the expected figures are
 * those multiplied by the loops.
 */
import { expect, test } from 'vitest'
import { planTimeText, isBadEstimate, longestStepMs, stepRows, type PlanNode } from './plan-node'

// A step never reached keeps its planned 5, since zero loops count as one there, and gets no
// misestimate.
test.each<[string, PlanNode, object]>([
  [
    'one row found in each of 600 loops, as planned',
    { 'Plan Rows': 1, 'Actual Rows': 1, 'Actual Loops': 600 },
    { planned: 600, actual: 600, misestimate: 1 },
  ],
  [
    'never reached',
    { 'Plan Rows': 5, 'Actual Rows': 0, 'Actual Loops': 0 },
    { planned: 5, actual: 0 },
  ],
  ['only estimated', { 'Plan Rows': 5 }, { planned: 5 }],
  ['without any estimate', {}, { planned: 0 }],
])('rows of a step: %s', (_, node, rows) => {
  expect(stepRows(node)).toEqual(rows)
})

test('an estimate is bad when it is ten times off', () => {
  expect([0.1, 0.11, 9.9, 10].map(isBadEstimate)).toEqual([true, false, false, true])
})

// The inner step takes 0.2 × 600 = 120 ms and beats the root's 100; the untimed step between them
// counts as 0, but its children are still searched.
test('the slowest step is found wherever it stands, with all its loops', () => {
  const inner = { 'Actual Total Time': 0.2, 'Actual Loops': 600 }
  const root = { 'Actual Total Time': 100, 'Actual Loops': 1, Plans: [{ Plans: [inner] }, {}] }
  expect(longestStepMs(root)).toBe(120)
})

test.each([
  [undefined, '—'],
  [0.123, '0.12 ms'],
  [12.34, '12.3 ms'],
  [1234.5, '1.23 s'],
])('%s reads %s', (ms, text) => {
  expect(planTimeText(ms)).toBe(text)
})
