// Does a text name a table or a schema?

/** Returns whether a name occurs in the text: a plain one as a whole word, any other anywhere. */
export function namesIn(text: string): (name: string) => boolean {
  const lowerText = text.toLowerCase()
  const words = new Set(lowerText.match(/[a-z_][\w$]*/g))
  return (name) => {
    const lowerName = name.toLowerCase()
    return PLAIN_NAME.test(lowerName) ? words.has(lowerName) : lowerText.includes(lowerName)
  }
}

const PLAIN_NAME = /^[a-z_][\w$]*$/
