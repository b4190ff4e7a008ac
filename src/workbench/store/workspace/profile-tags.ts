// The environment of a workspace's connection is written in the shared file. The user may choose another one;
// until then the tag follows the file, so that safeguards for production reach everybody in the team.

import { z } from 'zod'
import { ConnectionTag } from '../../../shared/settings/settings-shape'
import { parseWorkspaceConnectionId } from '../../../shared/workspace/workspace-connection-id'
import type { WorkspaceSnapshot } from '../../../shared/workspace/workspace-files'
import { remember, remembered } from '../../base/page-storage'
import { useSession } from '../use-session'

const KEY = 'ketrel.workspace.tags' // by connection id, as last taken from a file
const Tags = z.record(z.string(), ConnectionTag)

/** Takes the tag from the file for the open connection, or for another one that is about to open. */
export async function followProfileTag(
  { id: workspaceId, profiles }: Pick<WorkspaceSnapshot, 'id' | 'profiles'>,
  connectionId = useSession.getState().activeConfig?.id ?? '',
): Promise<void> {
  const wanted = parseWorkspaceConnectionId(connectionId)
  const profile = profiles.find(({ id }) => id === wanted?.profileId)
  if (!profile || wanted?.workspaceId !== workspaceId) return
  const taken = takenTags()
  const { settings, changeSettings } = useSession.getState()
  const shown = settings.connectionTags[connectionId]
  const tag = ConnectionTag.safeParse(profile.tag).data
  if (shown !== taken[connectionId]) return // the user's own choice
  if (shown === tag) return
  const failure = await changeSettings(({ connectionTags }) => ({
    connectionTags: withTag(connectionTags, connectionId, tag),
  }))
  if (failure === null) remember(KEY, JSON.stringify(withTag(takenTags(), connectionId, tag)))
}

type Tags = z.infer<typeof Tags>

function takenTags(): Tags {
  try {
    return Tags.parse(JSON.parse(remembered(KEY) ?? '{}'))
  } catch {
    return {}
  }
}

function withTag(tags: Tags, id: string, tag: ConnectionTag | undefined): Tags {
  const { [id]: _, ...others } = tags
  return tag ? { ...others, [id]: tag } : others
}
