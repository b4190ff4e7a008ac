// What stands in the place of a secret: a fixed text, or one that is made for each, so that it can be put back.

export type Placeholder = string | ((secret: string) => string)

export function writePlaceholder(placeholder: Placeholder, secret: string): string {
  return typeof placeholder === 'string' ? placeholder : placeholder(secret)
}
