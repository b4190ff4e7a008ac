import { expect, test } from 'vitest'
import type { SafeRunReport } from '../../shared/safe-run/safe-run-records'
import { historySql, recordOfReport } from './safe-run-record'

type Status = 'done' | 'failed' | 'notRun'

function script(...statuses: Status[]): SafeRunReport {
  const steps = statuses.map((status, i) => ({
    index: i + 1,
    status,
    statement: `S${i + 1}`,
    affected: 1,
    durationMs: 1,
  }))
  return { runId: 'r', affected: 9, durationMs: 9, steps } as unknown as SafeRunReport
}

test('the history shows what a Safe Run really committed', () => {
  const text = (report: SafeRunReport) => historySql(recordOfReport(report, 'as typed', 0))
  const { steps: _, ...single } = script()
  expect(recordOfReport(single, 'as typed', 0).statements).toMatchObject([{ affected: 9 }])
  expect(text(single)).toBe('as typed')
  expect(text(script('done', 'done'))).toBe('as typed')
  expect(text(script('done', 'done', 'failed', 'notRun'))).toBe(
    '-- Safe Run committed 2 of 4 statements (1, 2)\nS1;\nS2;',
  )
})

test('an undone statement still counts as one of the script', () => {
  const before = recordOfReport(script('done', 'done', 'done'), 'as typed', 0)
  const after = recordOfReport(script('done', 'done'), 'as typed', 0, before)
  expect(historySql(after)).toBe('-- Safe Run committed 2 of 3 statements (1, 2)\nS1;\nS2;')
})
