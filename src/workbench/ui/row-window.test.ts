import { expect, test } from 'vitest'
import { computeRowWindow } from './row-window'

test.each([
  ['nothing', [0, 500, 400], [0, 0, 0, 0]],
  ['the top', [1000, 0, 480], [0, 41, 0, 23_016]],
  ['the middle', [1000, 2400, 480], [80, 141, 1920, 20_616]],
  ['a viewport not measured yet', [500, 0, 0], [0, 22, 0, 11_472]],
  ['a list that became shorter than its scroll offset', [10, 24_000, 480], [10, 10, 240, 0]],
] as const)('%s', (_, [total, scrollTop, height], expected) => {
  const { start, end, topPadPx, bottomPadPx } = computeRowWindow(total, scrollTop, height)
  expect([start, end, topPadPx, bottomPadPx]).toEqual(expected)
})
