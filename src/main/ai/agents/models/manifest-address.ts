// From where are newer copies of the model manifest fetched? From the published sources of this build, or from
// where KETREL_CLI_MODEL_MANIFEST_URL says, which may only be a test server or another place on the same host.

import { isOnThisComputer } from '../../chat/endpoints'

const SOURCE_HOST = 'github.com'
const FILE_HOST = 'raw.githubusercontent.com'
const FILE = 'main/src/shared/cli-model-manifest.json'

/** Undefined for a build whose sources are not published: nothing is fetched then. */
export function manifestAddress(
  override: string | undefined,
  projectPage: string | undefined,
): string | undefined {
  if (override && mayReplaceDefault(override)) return override
  if (!projectPage || !URL.canParse(projectPage)) return undefined
  const { hostname, pathname } = new URL(projectPage)
  const [, owner, repository] = pathname.split('/')
  return hostname === SOURCE_HOST && owner && repository
    ? `https://${FILE_HOST}/${owner}/${repository}/${FILE}`
    : undefined
}

function mayReplaceDefault(address: string): boolean {
  if (!URL.canParse(address)) return false
  const url = new URL(address)
  return isOnThisComputer(url) || (url.protocol === 'https:' && url.host === FILE_HOST)
}
