// Lets the user choose images from the disk. Whatever else they choose comes without a type, and is refused.

import type { AI_IMAGE_MIMES } from '../../../shared/ai/images'

const EXTENSIONS: Record<(typeof AI_IMAGE_MIMES)[number], readonly string[]> = {
  'image/png': ['.png'],
  'image/jpeg': ['.jpg', '.jpeg'],
  'image/webp': ['.webp'],
  'image/gif': ['.gif'],
}

/** Reads no more than `most` of them. */
export async function pickImages(most: number): Promise<File[]> {
  const types = [{ description: 'Images', accept: EXTENSIONS }]
  try {
    const picked = (await window.showOpenFilePicker?.({ types, multiple: true })) ?? []
    return await Promise.all(
      picked.slice(0, most).map(async (handle) => typed(await handle.getFile())),
    )
  } catch (error) {
    if ((error as Error).name === 'AbortError') return [] // none was chosen
    throw error
  }
}

/** Adds the file's type by its name, since the picker does not know it. */
function typed(file: File): File {
  const name = file.name.toLowerCase()
  const known = Object.entries(EXTENSIONS).find(([, endings]) =>
    endings.some((ending) => name.endsWith(ending)),
  )
  return new File([file], file.name, { type: known?.[0] ?? '' })
}
