// What stands in the place of a secret: a fixed text, or one that is made for each, so that it can be put back.

export type Mask = string | ((secret: string) => string)

export function writeMask(mask: Mask, secret: string): string {
  return typeof mask === 'string' ? mask : mask(secret)
}
