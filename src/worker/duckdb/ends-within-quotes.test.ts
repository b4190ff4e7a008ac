/*
 * Writes each text to a temporary file and checks whether endsWithinQuotes finds its last quote
 * left open.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { endsWithinQuotes } from './ends-within-quotes'

/**
 * 4 bytes times 1,048,576 make 4,194,304, exactly one piece, so the quotes put before it fall near
 * the edge between two pieces.
 */
const long = 'x,y\n'.repeat(1_024 * 1_024) // of the size in which the file is searched

test.each([
  ['a,"b\nc,d\n', true],
  ['a,"say ""b"" to\nc,d\n', true],
  [`a,"b${long}`, true],
  [`a,"${long.slice(2)}`, true],
  ['a,"b"\nc,5" pipe\n', false],
  ['a,"say ""b"""', false],
  [`a,"b"${long.slice(1)}`, false],
])('%.12s…', async (text, expected) => {
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-quotes-'))
  try {
    writeFileSync(join(folder, 'file.csv'), text)
    expect(await endsWithinQuotes(join(folder, 'file.csv'), ',')).toBe(expected)
  } finally {
    rmSync(folder, { recursive: true })
  }
})
