import { expect, test } from 'vitest'
import { usualLongTexts } from '../../tests/support/long-texts'
import { pageTextReaders } from '../../tests/support/page-text-readers'

// No clock is needed: a reader that goes to the end of the text from each place would take hours.
test.each(Object.entries(pageTextReaders))('no text of a megabyte stops us to %s', (_, read) => {
  for (const [piece, text] of usualLongTexts) expect(() => read(text), piece).not.toThrow()
})
