// What goes to the assistant with a message: the model that the user chose among hundreds, their key, and images
// that are worth sending. All of it with the keyboard.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { crc32, deflateSync } from 'node:zlib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { startModelServer } from './support/model-server'
import { createPostgresDatabase } from './support/servers'
import { shellScreen } from './support/shell-screen'

const KEY = 'sk-or-4711'
const model = await startModelServer()
let app: RunningApplication

beforeAll(async () => {
  model.models.splice(0, 1, ...listedModels())
  const database = await createPostgresDatabase('postgres18')
  app = await startApplication(undefined, {
    KETREL_AI_ENDPOINT: model.chatUrl,
    KETREL_AI_MODELS_URL: model.modelsUrl,
  })
  await connectInWindow(app.page, database)
  await app.page.locator('.view-lines').waitFor()
})
afterAll(() => app?.quit())

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await app.page.keyboard.press(key)
}
const box = () => app.page.getByLabel('Message the assistant')
const focused = () => app.page.evaluate(() => document.activeElement?.getAttribute('aria-label'))
const modelButton = () => app.page.getByRole('button', { name: /^Model: / })
const chosenModel = () => modelButton().getByTitle(/./).textContent()

test('whoever has set up nothing is led to the key, which is kept and removed again', async () => {
  const { page } = app
  await press('Control+l')
  await expect.poll(() => box().isDisabled()).toBe(true)
  await press('Enter') // the button that leads there has the focus
  const key = page.getByLabel('OpenRouter API key')
  await key.focus()
  await page.keyboard.type(KEY)
  const remove = page.getByRole('button', { name: 'Remove saved API key' })
  await remove.waitFor()
  await press('Tab')
  await expect.poll(focused).toBe('Remove saved API key')
  await press('Enter')
  await remove.waitFor({ state: 'detached' })
  await expect.poll(() => key.inputValue()).toBe('')

  await key.focus()
  await page.keyboard.type(KEY)
  await press('Tab') // stores it at once
  await remove.waitFor()
  await press('Escape')
  await expect.poll(() => box().isEnabled()).toBe(true)
})

test('a model is found among hundreds, remembered, and chosen by its number', async () => {
  const { page } = app
  await modelButton().focus()
  await press('Enter')
  await expect.poll(focused).toBe('Search models')
  await page.keyboard.type('maker chat-39')
  const first = page.getByRole('option').first()
  await expect.poll(() => first.getAttribute('aria-label')).toBe('Chat 39')
  await press('Control+d', 'Control+2')
  await expect.poll(chosenModel).toBe('Chat 390')

  await press('Enter')
  await expect.poll(focused).toBe('Search models')
  await press('ArrowUp', 'Enter') // to the favourite
  await expect.poll(chosenModel).toBe('Chat 39')
  await press('Enter')
  await expect.poll(focused).toBe('Search models')
  await page.keyboard.type('own/model')
  await press('Enter')
  await expect.poll(chosenModel).toBe('model')
})

test('images are made fit to be sent, and what is none leaves the message as it was', async () => {
  const { page } = app
  await box().focus()
  await page.keyboard.type('What is this?')
  await pasteImages()
  const shown = () =>
    page
      .getByRole('button', { name: /^Preview image/ })
      .evaluateAll((images) =>
        images.map(
          (image) => image.getAttribute('title') ?? image.getAttribute('data-ketrel-title'),
        ),
      )
  await expect.poll(shown).toHaveLength(2)
  expect((await shown()).sort()).toEqual([
    expect.stringContaining('sharp.png · 40 × 20'),
    expect.stringContaining('turned.jpg · 784 × 1568'),
  ])
  const notices = page.getByRole('status').filter({ hasText: /image|Too large/ })
  await expect.poll(() => notices.allTextContents()).toHaveLength(3)
  expect((await notices.allTextContents()).sort()).toEqual([
    'Only png, jpeg, webp and gif images can be attached.',
    'broken.png: The image could not be read.',
    'huge.png: Too large to read (20000 × 20000 pixels).',
  ])
  await expect.poll(() => box().inputValue()).toBe('What is this?')

  model.answers.push('A picture.')
  await press('Enter')
  await page.getByText('A picture.').waitFor()
  const { headers, model: asked, messages } = model.requests[0]!
  expect({ key: headers.authorization, asked }).toEqual({
    key: `Bearer ${KEY}`,
    asked: 'own/model',
  })
  const parts = messages.at(-1)!.content as unknown as { type: string; text?: string }[]
  expect(parts.map(({ type, text }) => text ?? type)).toEqual([
    ...['image_url', 'image_url', 'What is this?'],
  ])
})

test('a model that cannot see holds images back until it is changed', async () => {
  const { page } = app
  await modelButton().focus()
  await press('Enter')
  await page.keyboard.type('maker blind')
  await press('Enter')
  await expect.poll(chosenModel).toBe('Blind')
  const path = join(app.dataFolder, 'Dot.PNG')
  writeFileSync(path, png(1))
  const screen = await shellScreen(page)
  await page.getByLabel('Attach images').press('Enter')
  await screen.shows('StaticText No files') // it has found its first folder
  await page.keyboard.type(path)
  await press('Enter')
  await page.getByText("Blind can't read images.").waitFor()
  await box().press('Enter')
  await expect.poll(() => page.getByRole('button', { name: /Dot/ }).count()).toBe(1)
  expect(model.requests).toHaveLength(1)
  await page.getByRole('button', { name: 'Switch model' }).press('Enter')
  await expect.poll(focused).toBe('Search models')
  await expect.poll(() => page.getByRole('option', { name: 'Blind' }).count()).toBe(0)
  await page.keyboard.type('399')
  await press('Enter')
  await page.getByText("can't read images").waitFor({ state: 'detached' })
})

function listedModels(): unknown[] {
  const vision = { input_modalities: ['text', 'image'], output_modalities: ['text'] }
  const chats = Array.from({ length: 400 }, (_, number) => ({
    id: `maker/chat-${number}`,
    name: `Maker: Chat ${number}`,
    created: 1_700_000_000 - number,
    architecture: vision,
    supported_parameters: ['tools'],
  }))
  return [...chats, { id: 'maker/blind', name: 'Maker: Blind' }]
}

/** Into what has the focus: a picture, a photo that lies on its side, and three that cannot be sent. */
async function pasteImages(): Promise<void> {
  await app.page.evaluate(async (huge) => {
    const draw = async (width: number, height: number, type: string) => {
      const canvas = new OffscreenCanvas(width, height)
      const context = canvas.getContext('2d')!
      context.fillRect(0, 0, width, height)
      return new Uint8Array(await (await canvas.convertToBlob({ type })).arrayBuffer())
    }
    const photo = await draw(3000, 1500, 'image/jpeg')
    // "Exif", a list with one entry: the orientation, a quarter turn.
    const turn =
      'ffe10022457869660000' + '49492a00080000000100' + '120103000100000006000000' + '00000000'
    const turnBytes = turn.match(/../g)!.map((byte) => parseInt(byte, 16))
    const files: Record<string, [string, BlobPart[]]> = {
      'sharp.png': ['image/png', [await draw(40, 20, 'image/png')]],
      'turned.jpg': ['image/jpeg', [photo.slice(0, 2), new Uint8Array(turnBytes), photo.slice(2)]],
      'broken.png': ['image/png', ['no image']],
      'huge.png': ['image/png', [Uint8Array.from(atob(huge), (byte) => byte.charCodeAt(0))]],
      'drawing.svg': ['image/svg+xml', ['<svg xmlns="http://www.w3.org/2000/svg"/>']],
    }
    const clipboardData = new DataTransfer()
    for (const [name, [type, parts]] of Object.entries(files)) {
      clipboardData.items.add(new File(parts, name, { type }))
    }
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.activeElement!.dispatchEvent(event)
  }, png(20_000).toString('base64'))
}

/** A black square with one bit for each pixel. At 20,000 of them, 50 KB would take 1.6 GB once decoded. */
function png(edge: number): Buffer {
  const head = Buffer.alloc(13)
  head.writeUInt32BE(edge, 0)
  head.writeUInt32BE(edge, 4)
  head[8] = 1
  const rows = deflateSync(Buffer.alloc((Math.ceil(edge / 8) + 1) * edge))
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
  return Buffer.concat([signature, chunk('IHDR', head), chunk('IDAT', rows), chunk('IEND')])
}

function chunk(name: string, data = Buffer.alloc(0)): Buffer {
  const body = Buffer.concat([Buffer.from(name), data])
  const length = Buffer.alloc(4)
  length.writeUInt32BE(data.length)
  const sum = Buffer.alloc(4)
  sum.writeUInt32BE(crc32(body))
  return Buffer.concat([length, body, sum])
}
