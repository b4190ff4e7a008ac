// A web server with releases of Ketrel, signed with a key that nobody else has.
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { atEnd } from './at-end'

type Answer = string | Buffer | ((response: ServerResponse) => void)

export interface UpdateFeed {
  readonly url: string
  readonly publicKey: string
  /** What it serves, by name. */
  readonly answers: Map<string, Answer>
  publish(version: string, files: Record<string, string | Buffer>): void
}

export async function startUpdateFeed(manifestName = 'latest-linux.yml'): Promise<UpdateFeed> {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  const answers = new Map<string, Answer>()
  const server = createServer((request, response) => {
    const answer = answers.get(request.url!.slice(1).replace(/\?.*/, ''))
    if (typeof answer === 'function') return answer(response)
    response.statusCode = answer === undefined ? 404 : 200
    response.end(answer)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  atEnd(() => server.closeAllConnections())
  atEnd(() => server.close())
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    publicKey: publicKey.export({ format: 'der', type: 'spki' }).subarray(-32).toString('base64'),
    answers,
    publish(version, files) {
      const lines = Object.entries(files).flatMap(([name, content]) => {
        answers.set(name, content)
        const sha512 = createHash('sha512').update(content).digest('base64')
        return [
          `  - url: ${name}`,
          `    sha512: ${sha512}`,
          `    size: ${Buffer.byteLength(content)}`,
        ]
      })
      const manifest = [`version: ${version}`, 'files:', ...lines, 'path: ignored', ''].join('\n')
      answers.set(manifestName, manifest)
      const signature = sign(null, Buffer.from(manifest), privateKey)
      answers.set(`${manifestName}.sig`, `${signature.toString('base64')}\n`)
    },
  }
}
