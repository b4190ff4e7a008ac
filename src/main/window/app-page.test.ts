import { expect, test, vi } from 'vitest'
import { isAppUrl, pageRules } from './app-page'

const packaged = { file: '/opt/Ketrel App/index.html' }
const developed = { ...packaged, devUrl: 'http://localhost:5173/' }

test.each([
  ['file:///opt/Ketrel%20App/index.html', packaged, true],
  ['file:///opt/Ketrel%20App/index.html?tab=2#top', packaged, true],
  ['file:///opt/ketrel%20app/index.html', packaged, false],
  ['file:///etc/passwd', packaged, false],
  ['http://localhost:5173/any.html', packaged, false],
  ['http://localhost:5173/any.html', developed, true],
  ['http://localhost:5174/', developed, false],
  ['', packaged, false],
])('%s is the page of %o: %s', (url, entry, expected) => {
  expect(isAppUrl(url, entry)).toBe(expected)
})

test.each([
  ['https://example.com/', 1],
  ['mailto:someone@example.com', 1],
  ['file:///etc/passwd', 0],
  ['javascript:alert(1)', 0],
  ['example', 0],
])('%s is opened outside %i times', (url, times) => {
  const openExternal = vi.fn()
  pageRules({ openExternal } as never, packaged).openOutside(url)
  expect(openExternal).toHaveBeenCalledTimes(times)
})
