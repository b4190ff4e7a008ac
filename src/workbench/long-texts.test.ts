import { expect, test } from 'vitest'
import { usualLongTexts } from '../../tests/support/long-texts'
import { pageTextReaders } from '../../tests/support/page-text-readers'

// Nothing here measures time: what follows a text to its end from each of its places takes hours for a megabyte.
test.each(Object.entries(pageTextReaders))('no text of a megabyte stops us to %s', (_, read) => {
  for (const [piece, text] of usualLongTexts) expect(() => read(text), piece).not.toThrow()
})
