// Lets the code under test read files as the application does: in a process of its own, which was bundled
// once for all test files.
import { inject } from 'vitest'
import { useFileProcess } from '../../src/desktop/files/in-file-process'

declare module 'vitest' {
  interface ProvidedContext {
    fileProcess: string
  }
}

useFileProcess(inject('fileProcess'))
