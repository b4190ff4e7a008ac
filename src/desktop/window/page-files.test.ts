import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { keepPageFiles, PAGE_ORIGIN, readPageFile } from './page-files'

test('a running page finds its other screens after an installer has replaced them', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-page-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const assets = join(folder, 'assets')
  mkdirSync(assets)
  writeFileSync(join(assets, 'settings-1.js'), 'old')
  await keepPageFiles(folder)
  rmSync(assets, { recursive: true })
  const { status, body } = await readPageFile(`${PAGE_ORIGIN}/assets/settings-1.js`, { folder })
  expect([status, Buffer.from(body).toString()]).toEqual([200, 'old'])
})
