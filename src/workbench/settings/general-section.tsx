/*
 * Lays out the launch, reconnection and sidebar settings. SettingCheck rows are tied to a setting
 * by its key alone, so this component holds no state, while restoring tabs has its own component
 * because it may need to ask first.
 */
import { shortcut } from '../ui/shortcut'
import { RestoreTabsCheck } from './restore-tabs-check'
import { Rows, SettingCheck } from './setting-rows'

/** What happens at launch and when a connection is lost. */
export function GeneralSection() {
  // The retry delays in the hint are plain text, so a change to the retry schedule has to be
  // repeated here.
  return (
    <Rows>
      <SettingCheck
        setting="autoConnectOnLaunch"
        caption="On launch"
        hint="Skipped after you disconnect on purpose."
      >
        Reconnect to the last connection
      </SettingCheck>
      <RestoreTabsCheck />
      <SettingCheck
        setting="autoReconnect"
        caption="Connection lost"
        hint="Retries after 2s, 5s, 10s, 30s and 60s, and as soon as the network is back. Click the connection capsule in the toolbar to reconnect at any time."
      >
        Retry automatically
      </SettingCheck>
      <SettingCheck
        setting="sidebarCollapsed"
        caption="Left sidebar"
        hint={`Same as View → Toggle sidebar (${shortcut('toggleSidebar')}).`}
      >
        Hidden
      </SettingCheck>
    </Rows>
  )
}
