// For tests that something stays quick: `const spent = processorTime()`, the work, then
// `expect(spent()).toBeLessThan(100)`. It counts the milliseconds that this process computed, which are the
// same whatever else the machine has to do.
export function processorTime(): () => number {
  const before = process.cpuUsage()
  return () => {
    const { user, system } = process.cpuUsage(before)
    return (user + system) / 1_000
  }
}
