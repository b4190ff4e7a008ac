import { test } from 'vitest'
import { usualLongTexts } from '../../tests/support/long-texts'
import { textReaders } from '../../tests/support/text-readers'

// The runner's time-out is the only limit. Code that reads on to the text's end from each of its
// places needs hours for a megabyte, all other code a fraction of a second.
test.each(usualLongTexts)('a megabyte of %j stops nobody who reads it', async (_, text) => {
  for (const read of Object.values(textReaders)) await read(text)
})
