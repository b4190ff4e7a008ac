// What the shell draws lies where no script of the page can look, the tests' own included. So they meet it
// as a user does: they read what a screen reader reads, and answer with real keys and presses.
import type { CDPSession, Page } from 'playwright-core'
import { expect } from 'vitest'
import {
  SHELL_BINDING,
  SHELL_RECEIVER,
  SHELL_WORLD,
  type FromShellUi,
  type ToShellUi,
} from '../../src/shared/shell/ui-messages'

export interface ShellScreen {
  /** Such as "button Cancel": the roles and names of everything, the page included. */
  read(): Promise<string[]>
  /** Waits for something with this role and beginning of its name. */
  shows(start: string): Promise<void>
  focused(): Promise<string | undefined>
  press(...keys: string[]): Promise<void>
  click(start: string): Promise<void>
  /** Sends a message as the shell would, for questions that the application does not ask by itself. */
  tell(message: ToShellUi): Promise<void>
  /** Returns the last message that an answer of the user has caused. */
  said(): FromShellUi | undefined
}

interface Thing {
  readonly words: string
  readonly focused: boolean
  readonly node: number | undefined
}

export async function shellScreen(page: Page): Promise<ShellScreen> {
  const devTools = await page.context().newCDPSession(page)
  const world = await enterWorld(devTools)
  const said: FromShellUi[] = []
  devTools.on('Runtime.bindingCalled', ({ payload }) => {
    const message = JSON.parse(payload) as FromShellUi
    if (message.type !== 'request') said.push(message)
  })

  const things = async (): Promise<Thing[]> => {
    const { nodes } = await devTools.send('Accessibility.getFullAXTree')
    return nodes
      .filter(({ ignored }) => !ignored)
      .map(({ role, name, properties = [], backendDOMNodeId }) => ({
        words: `${role?.value} ${name?.value}`,
        focused: properties.some(({ name, value }) => name === 'focused' && value.value === true),
        node: backendDOMNodeId,
      }))
  }
  const read = async () => (await things()).map(({ words }) => words)
  const shows = async (start: string) => {
    await expect.poll(read).toContainEqual(expect.stringContaining(start))
  }

  return {
    read,
    shows,
    focused: async () => (await things()).findLast(({ focused }) => focused)?.words,
    async press(...keys) {
      for (const key of keys) await page.keyboard.press(key)
    },
    async click(start) {
      await shows(start)
      const thing = (await things()).find(({ words }) => words.startsWith(start))
      const { model } = await devTools.send('DOM.getBoxModel', { backendNodeId: thing?.node })
      const [left = 0, top = 0, , , right = 0, bottom = 0] = model.border
      await page.mouse.click((left + right) / 2, (top + bottom) / 2)
    },
    async tell(message) {
      const expression = `${SHELL_RECEIVER}(${JSON.stringify(JSON.stringify(message))})`
      await devTools.send('Runtime.evaluate', { expression, contextId: world })
    },
    said: () => said.at(-1),
  }
}

async function enterWorld(devTools: CDPSession): Promise<number> {
  const found = new Promise<number>((resolve) => {
    devTools.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name === SHELL_WORLD) resolve(context.id)
    })
  })
  const binding = { name: SHELL_BINDING, executionContextName: SHELL_WORLD }
  await devTools.send('Runtime.addBinding', binding)
  await devTools.send('Runtime.enable')
  return found
}
