/** Splits a file that arrives in pieces into lines, and leaves out blank ones. */
export class LineSplitter {
  private rest = ''

  push(chunk: string): string[] {
    const lines = chunk.split(/[\r\n]/) // a CRLF leaves an empty line between, which is dropped
    lines[0] = this.rest + lines[0]
    this.rest = lines.pop()!
    return lines.filter(isNotBlank)
  }

  end(): string[] {
    const last = this.rest.trim()
    this.rest = ''
    return last === '' ? [] : [last]
  }
}

function isNotBlank(line: string): boolean {
  return /\S/.test(line)
}
