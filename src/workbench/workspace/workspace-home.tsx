// The team workspace on the start screen.

import { FolderOpen, Users, X } from 'lucide-react'
import { useId, type ReactNode } from 'react'
import { plural } from '../../shared/plural'
import { ConnectionTag } from '../../shared/settings/settings-shape'
import type {
  WorkspaceProfileView,
  WorkspaceSnapshot,
} from '../../shared/workspace/workspace-files'
import { ConnectionTile } from '../connections/connection-tile'
import { usePresenting } from '../store/presentation/use-presenting'
import { connectProfile } from '../store/workspace/connect-profile'
import {
  chooseWorkspace,
  closeWorkspace,
  forgetRecentWorkspace,
  openRecentWorkspace,
  useWorkspace,
} from '../store/workspace/use-workspace'
import { Button } from '../ui/button'
import { IconButton } from '../ui/icon-button'
import { Notice } from '../ui/notice'
import { Tag } from '../ui/tag'

/**
 * Shows one of three bodies: the connections of the open workspace, else the recent ones, else a
 * hint on how to begin. The button in the header changes along with it, from opening a folder to
 * closing the workspace.
 */
export function WorkspaceHome() {
  const snapshot = useWorkspace((workspace) => workspace.snapshot)
  // Only whether there are any matters here; Recents reads the list itself.
  const hasRecents = useWorkspace((workspace) => workspace.recents.length > 0)
  return (
    <section aria-label="Team workspace" className="flex flex-col gap-1">
      <header className="flex items-center gap-2">
        <Users className="text-fg-2" />
        <h2 className="min-w-0 flex-1 truncate font-semibold">
          {snapshot ? `Workspace · ${snapshot.name}` : 'Team workspace'}
        </h2>
        {snapshot ? (
          <Button
            type="button"
            variant="ghost"
            className="-mr-3"
            onClick={() => void closeWorkspace()}
          >
            Close
          </Button>
        ) : (
          <Button
            type="button"
            variant="ghost"
            className="-mr-3"
            onClick={() => void chooseWorkspace()}
          >
            Open workspace folder…
          </Button>
        )}
      </header>
      {snapshot ? (
        <Profiles snapshot={snapshot} />
      ) : hasRecents ? (
        <Recents />
      ) : (
        <p className="text-12 text-fg-2">
          Open a folder with a .ketrel/ directory to share connections, queries and snippets through
          git.
        </p>
      )}
    </section>
  )
}

/**
 * Shows the first problem at most, above the connections and not in their place, so a workspace
 * with a fault can still be used. Without connections it counts the queries instead, with grouped
 * thousands: 1234 is written 1,234.
 */
function Profiles({ snapshot: { problems, profiles, queries } }: { snapshot: WorkspaceSnapshot }) {
  return (
    <>
      {problems[0] !== undefined && (
        <Notice tone="warning" className="mb-1">
          {problems[0]}
        </Notice>
      )}
      {profiles.length === 0 ? (
        <p className="text-12 text-fg-2">
          No connections in .ketrel/connections.json. {queries.length.toLocaleString('en-US')}{' '}
          shared {plural(queries.length, 'query', 'queries')}.
        </p>
      ) : (
        profiles.map((profile) => <Profile key={profile.id} profile={profile} />)
      )}
    </>
  )
}

/**
 * An error takes the place of the summary in the second line, yet the row can still be pressed.
 * While presenting, three dots cover both of them.
 */
function Profile({
  profile: { id, name, engine, error, summary, ...more },
}: {
  profile: WorkspaceProfileView
}) {
  const presenting = usePresenting()
  // A tag that the schema does not know gives undefined here where `parse` would throw, so the
  // connection is listed without a tag and the rest of the list still renders.
  const tag = ConnectionTag.safeParse(more.tag).data
  return (
    <HomeRow
      icon={<ConnectionTile engine={engine} tag={tag} />}
      onPress={() => void connectProfile(id)}
      name={
        <>
          <span className="truncate font-medium">{name}</span>
          {tag && <Tag tag={tag} />}
        </>
      }
      detail={presenting ? '•••' : (error ?? summary)}
    />
  )
}

/**
 * The path identifies a workspace: it is the key, and what is opened or forgotten. Two entries may
 * therefore share a name. While presenting, neither the tooltip nor the second line shows the
 * path.
 */
function Recents() {
  const recents = useWorkspace((workspace) => workspace.recents)
  const presenting = usePresenting()
  // Ties the heading to the list for screen readers, with an id that is unique on the page.
  const captionId = useId()
  return (
    <>
      <h3 id={captionId} className="text-12 text-fg-2">
        Recent workspaces
      </h3>
      <ul aria-labelledby={captionId}>
        {recents.map(({ path, name }) => (
          <li key={path}>
            <HomeRow
              icon={<FolderOpen className="mx-1.5 text-fg-2" />}
              title={presenting ? name : path}
              onPress={() => void openRecentWorkspace(path)}
              name={<span className="truncate font-medium">{name}</span>}
              detail={presenting ? '•••' : path}
              action={
                <IconButton
                  label={`Forget ${name}`}
                  title="Forget"
                  variant="plain"
                  onClick={() => void forgetRecentWorkspace(path)}
                >
                  <X />
                </IconButton>
              }
            />
          </li>
        ))}
      </ul>
    </>
  )
}

/** Looks like the saved connections above it. */
function HomeRow({
  icon,
  name,
  detail,
  title,
  disabled = false,
  action,
  onPress,
}: {
  icon: ReactNode
  name: ReactNode
  /**
   * A plain string, unlike `name`, set on one line and cut off where the row ends.
   */
  detail: string
  title?: string
  disabled?: boolean
  /**
   * Stands beside the row's button and not inside it, since HTML allows no button within a button;
   * the padding on the right of that button leaves room for it. It is transparent and not removed
   * until the row is hovered, so the Tab key still reaches it, and keyboard focus makes it
   * visible.
   */
  action?: ReactNode
  /**
   * Also runs for Enter and Space: a click from the keyboard has a count of 0, the first click of
   * the mouse 1, and both pass the test for at most 1. The second click of a double click counts 2
   * and is dropped.
   */
  onPress: () => void
}) {
  return (
    <div className="group relative -mx-3 flex items-center rounded-md hover:bg-hover">
      <button
        type="button"
        disabled={disabled}
        title={title}
        onClick={({ detail: clicks }) => clicks <= 1 && onPress()} // a double click acts once
        className="flex h-12 min-w-0 flex-1 items-center gap-3 rounded-md pr-12 pl-3 text-left outline-none focus-visible:shadow-focus disabled:cursor-not-allowed disabled:opacity-40"
      >
        {icon}
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-2">{name}</span>
          <span className="block truncate font-mono text-11 text-fg-2">{detail}</span>
        </span>
      </button>
      {action && (
        <span className="absolute right-3 opacity-0 group-hover:opacity-100 has-focus-visible:opacity-100">
          {action}
        </span>
      )}
    </div>
  )
}
