import { files } from '../../desktop/files/in-file-process'

/** Whether both paths lead to one file, which may be yet to come. */
export async function isSameFile(one: string, other: string): Promise<boolean> {
  return (await files.canonicalPath(one)) === (await files.canonicalPath(other))
}
