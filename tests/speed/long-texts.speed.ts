// How long a text of a megabyte holds up the process that reads it. The worst of many texts counts.

import { test } from 'vitest'
import { longTexts } from '../support/long-texts'
import { holdTo } from '../support/measure'
import { pageTextReaders } from '../support/page-text-readers'
import { textReaders } from '../support/text-readers'

test('texts of a megabyte are read within a second', async () => {
  for (const [what, read] of Object.entries({ ...textReaders, ...pageTextReaders })) {
    const times: { piece: string; time: number }[] = []
    for (const [piece, text] of longTexts) {
      const start = performance.now()
      await read(text)
      times.push({ piece, time: performance.now() - start })
    }
    const [slowest] = times.toSorted((a, b) => b.time - a.time)
    holdTo(`To ${what}, with ${JSON.stringify(slowest!.piece)} repeated`, [slowest!.time], 1_000)
  }
})
