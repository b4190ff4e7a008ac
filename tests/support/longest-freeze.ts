interface Scripted {
  evaluate<Value>(script: () => Value | Promise<Value>): Promise<Value>
}

/** The longest time for which the page could not have answered a key while the work went on. */
export async function longestFreeze(page: Scripted, work: () => Promise<unknown>): Promise<number> {
  const longest = page.evaluate(async () => {
    let isOver = false
    addEventListener('work-is-over', () => (isOver = true), { once: true })
    let longest = 0
    while (!isOver) {
      const start = performance.now()
      await new Promise((next) => setTimeout(next))
      longest = Math.max(longest, performance.now() - start)
    }
    return longest
  })
  await work()
  await page.evaluate(() => dispatchEvent(new Event('work-is-over')))
  return longest
}
