import { afterEach, expect, test, vi } from 'vitest'
import { useUpdateToasts } from './use-update-toasts'

afterEach(() => vi.useRealTimers())

test('a toast that takes the place of another keeps its own time', () => {
  vi.useFakeTimers()
  const { push } = useUpdateToasts.getState()
  const toast = { tone: 'info', actions: [] } as const
  const titles = () => useUpdateToasts.getState().toasts.map(({ title }) => title)
  push({ ...toast, id: 'a', title: 'first' }, 1_000)
  push({ ...toast, title: 'other' })
  push({ ...toast, id: 'a', title: 'second' }, 5_000)
  vi.advanceTimersByTime(4_999)
  expect(titles()).toEqual(['other', 'second'])
  vi.advanceTimersByTime(1)
  expect(titles()).toEqual(['other'])
})
