// Finds out where dropped files lie on the disk. The page does not know, so the browser is asked about the
// `File` objects themselves.
import type { BrowserPage } from './browser-page'

/** Returns the paths of the files in the array that the expression evaluates to. */
export async function readFilePaths(page: BrowserPage, expression: string): Promise<string[]> {
  const { result: list } = await page.command<{ result: { objectId?: string } }>(
    'Runtime.evaluate',
    { expression },
  )
  if (!list.objectId) return []
  const { result: fields } = await page.command<{ result: ObjectField[] }>(
    'Runtime.getProperties',
    { objectId: list.objectId, ownProperties: true },
  )
  const files = fields.filter(({ name, value }) => /^\d+$/.test(name) && value?.objectId)
  const paths = await Promise.all(
    files.map(({ value }) =>
      page.command<{ path: string }>('DOM.getFileInfo', { objectId: value?.objectId }).then(
        ({ path }) => path,
        () => '', // no file of the disk, such as an image dragged out of a page
      ),
    ),
  )
  return paths.filter((path) => path !== '')
}

interface ObjectField {
  readonly name: string
  readonly value?: { readonly objectId?: string }
}
