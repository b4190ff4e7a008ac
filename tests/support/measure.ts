// Stopwatches for `npm run measure`, which holds what users wait for against its goals. A figure is only as
// good as the machine is quiet, so these runs are no part of `npm test`.
import type { Locator, Page } from 'playwright-core'
import { expect } from 'vitest'

/** Prints the figure beside its goal, and fails the test at its end when the median misses it. */
export function holdTo(what: string, samples: readonly number[], goal: number, unit = 'ms'): void {
  const show = (value: number) => value.toFixed(value < 10 ? 2 : 0)
  const spread = `${show(Math.min(...samples))} to ${show(Math.max(...samples))}`
  const figure = `${show(median(samples))} ${unit} (${spread}, ${samples.length} runs)`
  process.stdout.write(`${what}: ${figure}; goal ${goal} ${unit}\n`)
  expect.soft(median(samples), what).toBeLessThanOrEqual(goal)
}

export function median(samples: readonly number[]): number {
  return samples.toSorted((a, b) => a - b)[Math.floor(samples.length / 2)] ?? NaN
}

export async function sample(
  runs: number,
  measure: (run: number) => Promise<number>,
): Promise<number[]> {
  const samples: number[] = []
  for (let run = 0; run < runs; run++) samples.push(await measure(run))
  return samples
}

/**
 * How long an action keeps the page's thread busy, up to the frame that shows it: scripts, styles, layout
 * and painting. Act with `page.keyboard` or `page.mouse`, since a locator's own scripts would count too.
 */
export async function busyTime(page: Page, act: () => Promise<unknown>): Promise<number> {
  const devTools = await page.context().newCDPSession(page)
  try {
    await devTools.send('Performance.enable')
    const busySeconds = async () => {
      const { metrics } = await devTools.send('Performance.getMetrics')
      const seconds = (metric: string) => metrics.find(({ name }) => name === metric)?.value ?? NaN
      return seconds('TaskDuration') - seconds('DevToolsCommandDuration') // less our own questions
    }
    await twoFrames(page)
    const before = await busySeconds()
    await act()
    await twoFrames(page)
    return ((await busySeconds()) - before) * 1_000
  } finally {
    await devTools.detach()
  }
}

const FRAME_MS = 16

/** Scrolls by the same step in every frame, and holds the time that a frame takes against its goal. */
export async function holdScrolling(
  area: Locator,
  what: string,
  step: { top?: number; left?: number },
): Promise<void> {
  const frames = 90
  let seconds = NaN
  const busy = await busyTime(area.page(), async () => {
    seconds = await area.evaluate(
      async (area, { step, frames }) => {
        const start = await new Promise(requestAnimationFrame)
        let now = start
        for (let frame = 0; frame < frames; frame++) {
          area.scrollBy(step)
          now = await new Promise(requestAnimationFrame)
        }
        area.scrollTo(0, 0)
        return (now - start) / 1_000
      },
      { step, frames },
    )
  })
  holdTo(`${what}, the page's time for a frame`, [busy / frames], FRAME_MS)
  holdTo(`${what}, frames short of 60 a second`, [Math.max(0, 60 - frames / seconds)], 2, 'frames')
}

/** From the last key or press of the action to the end of the first frame that holds the element. */
export async function timeUntilShown(
  page: Page,
  act: () => Promise<unknown>,
  shown: { readonly selector: string; readonly text?: string },
): Promise<number> {
  const watch = await page.evaluateHandle(({ selector, text = '' }) => {
    const isShown = () =>
      [...document.querySelectorAll(selector)].some((found) => found.textContent.includes(text))
    if (isShown()) throw new Error(`${selector} is shown before anything was done.`)
    let actedAt = NaN
    const watching = new AbortController()
    for (const type of ['keydown', 'pointerdown']) {
      const options = { capture: true, signal: watching.signal }
      addEventListener(type, (event) => (actedAt = event.timeStamp), options)
    }
    const time = new Promise<number>((resolve) => {
      const look = () => {
        if (!isShown()) return void requestAnimationFrame(look)
        watching.abort()
        setTimeout(() => resolve(performance.now() - actedAt)) // behind this frame's painting
      }
      requestAnimationFrame(look)
    })
    return { time }
  }, shown)
  await act()
  return watch.evaluate(({ time }) => time)
}

function twoFrames(page: Page): Promise<unknown> {
  return page.evaluate(
    () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
  )
}
