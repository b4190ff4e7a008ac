interface Scripted {
  evaluate<Value>(script: () => Value | Promise<Value>): Promise<Value>
}

/**
 * The longest time for which the page could not have answered a key while the work went on. A key waits for the
 * script that runs, and not for others behind it. The browser tells of those over 50 ms; without any, returns 0.
 */
export async function longestFreeze(page: Scripted, work: () => Promise<unknown>): Promise<number> {
  const longest = page.evaluate(async () => {
    let longest = 0
    const note = (tasks: PerformanceEntryList) => {
      for (const { duration } of tasks) longest = Math.max(longest, duration)
    }
    const observer = new PerformanceObserver((tasks) => note(tasks.getEntries()))
    observer.observe({ type: 'longtask' })
    await new Promise((end) => addEventListener('work-is-over', end, { once: true }))
    await new Promise((next) => setTimeout(next, 50)) // the last task is noted after its end
    note(observer.takeRecords())
    observer.disconnect()
    return longest
  })
  await work()
  await page.evaluate(() => dispatchEvent(new Event('work-is-over')))
  return longest
}
