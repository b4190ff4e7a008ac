import { expect, test } from 'vitest'
import { findMemoryByRef, memoryPromptSection } from './memory-prompt'

function note(id: string, text: string, updatedAt = 0) {
  return { id, text, updatedAt, createdAt: 0, connectionId: 'a', source: 'user' }
}

test('a prompt has room for the newest notes and says how many it leaves out', () => {
  const notes = Array.from({ length: 20 }, (_, i) =>
    note(`${i}`.padStart(6, '0'), 'x'.repeat(480), i),
  )
  const section = memoryPromptSection(notes)!
  const [title, first, ...rest] = section.text.split('\n')
  expect(title).toMatch(/^--- Notes about this database.* ---$/)
  expect(first).toBe(`- [m:000019] ${'x'.repeat(480)}`)
  expect(rest.at(-1)).toBe('(8 older notes were left out to keep this short.)')
  expect(section.count).toBe(12)
  expect(memoryPromptSection(notes.slice(0, 13))!.text).toContain('(1 older note was left out')
  expect(memoryPromptSection([])).toBeNull()
})

test('the model names a note by the start of its id, as long as that fits only one', () => {
  const [first, twin, alone] = [note('aaaaaa11', '1'), note('aaaaaa22', '2'), note('bbbbbb33', '3')]
  const find = (reference: string) => findMemoryByRef([first, twin, alone], reference)
  for (const reference of ['m:bbbbbb', ' [m:bbbbbb] ', 'bbbbbb', 'bbbbbb33']) {
    expect(find(reference), reference).toBe(alone)
  }
  expect(find('m:aaaaaa22')).toBe(twin)
  for (const reference of ['m:aaaaaa', 'm:', '']) expect(find(reference)).toBeUndefined()
})
