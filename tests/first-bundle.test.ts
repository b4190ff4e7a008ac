// What the page must fetch and run before it can draw anything.
import { readdirSync, readFileSync } from 'node:fs'
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'

/**
 * The build must exist before the tests run, since the page is read as the file loads. The slash
 * at the end is needed: without it, 'index.html' would replace 'workbench' instead of being looked
 * up inside it.
 */
const built = new URL(`../${process.env.KETREL_DIST ?? 'dist'}/workbench/`, import.meta.url)
const page = readFileSync(new URL('index.html', built), 'utf8')
/**
 * The pattern leaves out the leading slash, so src="/assets/a.js" gives assets/a.js, which
 * resolves inside the build folder and not at the root of the disk.
 */
const firstFiles: string[] = page.match(/(?<=(?:src|href)="\/)[^"]+\.(?:js|css)(?=")/g) ?? []

test('its scripts and styles stay under 400 KB compressed', () => {
  // This guards the pattern itself: if it no longer fitted the page, the sum below would say
  // nothing.
  expect(firstFiles).toContainEqual(expect.stringMatching(/^assets\/index-.+\.js$/))
  const sizes = firstFiles.map((file) => gzipSync(readFileSync(new URL(file, built))).length)
  expect(sizes.reduce((sum, size) => sum + size)).toBeLessThan(400_000)
})

test('the code editor and the large screens come later', () => {
  const laterFiles = readdirSync(new URL('assets', built)).filter(
    (file) => file.endsWith('.js') && !firstFiles.includes(`assets/${file}`),
  )
  const screens = [
    'monaco-sql-editor',
    'database-screen',
    'connections-canvas',
    'settings-canvas',
    'history-canvas',
    'er-diagram-view',
    'explain-dialog',
    'explain-plan-ai',
    'fix-with-ai',
    'ask-filter',
    'migration-check-dialog',
    'ai-panel',
    'memory-dialog',
  ]
  // The missing names are collected rather than counted, so a failure lists them. A screen that
  // moved into the first files is missing here as well.
  expect(screens.filter((name) => !laterFiles.some((file) => file.startsWith(name)))).toEqual([])
})
