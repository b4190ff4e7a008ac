// How soon is a change there to be reviewed once the server has reported it, and how does its table scroll?

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from '../support/application'
import { barePage, type BarePage } from '../support/bare-page'
import { connectInWindow } from '../support/connect-in-window'
import { holdTo, sample } from '../support/measure'
import { createPostgresDatabase, runOnPostgres } from '../support/servers'

const OPEN_MS = 200
const TURN_MS = 25 // the page is drawn in software
/**
 * The values are bits and are combined with |, so both keys together are 1 | 2 = 3.
 */
const [ALT, CONTROL] = [1, 2] // as DevTools count them

/**
 * The kind follows from the column's number modulo 5. So c0 is a number, c2 a long text and c6, as
 * 6 % 5 = 1, a hash in lower case. The UPDATE below relies on these types.
 */
const kinds = [
  (n: number) => `id * ${n}`,
  (n: number) => `md5((id * ${n})::text)`,
  (n: number) => `repeat(md5((id + ${n})::text) || ' ', 10)`,
  (n: number) => `jsonb_build_object('n', id * ${n}, 'tags', ARRAY['a', md5(id::text)])`,
  (n: number) => `timestamptz '2026-01-01' + id * interval '${n} hours'`,
]
/**
 * Returns two statements, each closed by a semicolon, so that the texts for several tables can
 * simply be joined. The key is added afterwards because CREATE TABLE AS cannot declare one. Even
 * the narrow table, with c0 to c7, has all columns that the UPDATE names.
 */
const table = (name: string, columns: number) => {
  const values = Array.from({ length: columns }, (_, n) => `${kinds[n % 5]!(n)} AS c${n}`)
  return `CREATE TABLE ${name} AS SELECT id, ${values.join()} FROM generate_series(1, 500) id;
    ALTER TABLE ${name} ADD PRIMARY KEY (id);`
}

let app: RunningApplication
let page: BarePage

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  await runOnPostgres('postgres18', database, table('narrow', 8) + table('wide', 100))
  app = await startApplication()
  await connectInWindow(app.page, database)
  await app.page.locator('.monaco-editor .view-lines').click()
  // The ordinary page does the connecting and puts the focus into the editor; from here on, the
  // tests work through the bare one.
  page = await barePage(app)
  const size = { width: 1440, height: 900, deviceScaleFactor: 1, mobile: false }
  await page.send('Emulation.setDeviceMetricsOverride', size)
  // The metrics that turnWheel reads are collected only once this domain is enabled.
  await page.send('Performance.enable')
})
afterAll(() => app.quit())

test.each(['wide', 'narrow'])(
  'the review of 500 changed rows, %s',
  { timeout: 40_000 },
  async (name) => {
    // Everything in the editor is selected first, so the inserted statement replaces that of the
    // previous case.
    await press('a', 'KeyA', 65, CONTROL)
    const text = `UPDATE ${name} SET c0 = c0 + 1, c2 = c2 || '!', c6 = upper(c6) WHERE id > 0;`
    await page.send('Input.insertText', { text })

    let turns: number[] = []
    const openings = await sample(5, async (run) => {
      // Deliberately not awaited yet: the watch must be set up before the key sends the statement,
      // or the report could arrive unseen.
      const shown = page.evaluate(timeAfterReport)
      await press('Enter', 'Enter', 13, CONTROL | ALT)
      const time = await shown
      // The wheel is measured in the last of the five runs only, while the table of changes is
      // still open.
      if (run === 4) turns = await sample(30, turnWheel)
      // Rolling back lets each run start from the same rows. Otherwise c2 would grow by one '!' a
      // run, and c6 would already be in upper case.
      await click('Roll back')
      await click('Close')
      // The next shortcut is meant for the editor, so the focus has to be back there before the
      // run ends.
      await expect
        .poll(() => page.evaluate(() => !!document.activeElement?.closest('.monaco-editor')))
        .toBe(true)
      return time
    })
    // The first opening is also held to the goal by itself, apart from the five together.
    holdTo(`${name}: from the report to its first review`, openings.slice(0, 1), OPEN_MS)
    holdTo(`${name}: from the report to the review`, openings, OPEN_MS)
    holdTo(`${name}: a turn of the wheel`, turns, TURN_MS)
  },
)

/**
 * Sends a key as DevTools events, pressed and released. A rawKeyDown carries no text, which suits
 * shortcuts.
 */
async function press(key: string, code: string, windowsVirtualKeyCode: number, modifiers: number) {
  for (const type of ['rawKeyDown', 'keyUp']) {
    await page.send('Input.dispatchKeyEvent', { type, key, code, windowsVirtualKeyCode, modifiers })
  }
}

async function click(label: string): Promise<void> {
  // Runs in the page and tells whether it found the button. The poll repeats it until it did, so a
  // button that appears late is still clicked, and just once.
  const clickIfThere = (label: string) => {
    const buttons = document.querySelectorAll<HTMLElement>('[aria-label="Safe Run review"] button')
    const button = [...buttons].find(({ textContent }) => textContent === label)
    button?.click()
    return button !== undefined
  }
  await expect.poll(() => page.evaluate(clickIfThere, label)).toBe(true)
}

/** Returns how long one turn of the wheel keeps the page's thread busy, up to the frame with the new rows. */
async function turnWheel(): Promise<number> {
  // TaskDuration is a running total in seconds. If it is missing, NaN comes out instead of a zero
  // that would look like a very quick turn.
  const busySeconds = async () => {
    const { metrics } = (await page.send('Performance.getMetrics')) as {
      metrics: { name: string; value: number }[]
    }
    return metrics.find(({ name }) => name === 'TaskDuration')?.value ?? NaN
  }
  const before = await busySeconds()
  // Listens before the wheel is turned. Scroll events of elements do not bubble, so they are
  // caught in the capture phase. The second animation frame begins when the first, with the new
  // rows, has been dealt with.
  const drawn = page.evaluate(
    () =>
      new Promise((resolve) => {
        const inTwoFrames = () => requestAnimationFrame(() => requestAnimationFrame(resolve))
        addEventListener('scroll', inTwoFrames, { capture: true, once: true })
      }),
  )
  const wheel = { type: 'mouseWheel', x: 700, y: 700, deltaX: 0, deltaY: 120 }
  await page.send('Input.dispatchMouseEvent', wheel)
  await drawn
  return ((await busySeconds()) - before) * 1_000
}

/** From the arrival of the largest message, still packed, to the end of the first frame with its rows. */
function timeAfterReport(): Promise<number> {
  // This runs inside the page, so it uses nothing from the module around it.
  const plain = Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'data')!
  let report = { bytes: 0, at: NaN }
  Object.defineProperty(MessageEvent.prototype, 'data', {
    get(this: MessageEvent) {
      const data: unknown = plain.get!.call(this)
      const bytes = data instanceof ArrayBuffer ? data.byteLength : 0
      // Only a larger message replaces the one noted: after 2,000, 90,000 and 500 bytes, the
      // second stays. The event's own time stamp is taken rather than the present time, so the
      // wait until it is read and the unpacking both count.
      if (bytes > report.bytes) report = { bytes, at: this.timeStamp }
      return data
    },
  })
  return new Promise((resolve) => {
    const look = () => {
      if (!document.querySelector('[aria-label="Safe Run review"] [role="cell"]')) {
        return void requestAnimationFrame(look)
      }
      // Restored before the next opening wraps the property again.
      Object.defineProperty(MessageEvent.prototype, 'data', plain)
      setTimeout(() => resolve(performance.now() - report.at)) // behind this frame's painting
    }
    requestAnimationFrame(look)
  })
}
