/*
 * Lays out the transaction switch and two self-contained rows, then an About block that ends with
 * a button for the support bundle. It holds no state of its own: SettingCheck gets only the name
 * of its setting, and the button hands over to the support bundle store.
 */
import { useSupportBundle } from '../store/support/use-support-bundle'
import { Button } from '../ui/button'
import { Hint } from '../ui/hint'
import { CommandLineRow } from './command-line-row'
import { PgBinDirRow } from './pg-bin-dir-row'
import { Rows, SettingCheck, SubHeading } from './setting-rows'
import { AboutRows } from './updates/about-rows'

/** The settings that few people change. */
export function AdvancedSection() {
  // The button reads the store with `getState()` at the moment of the click, so this section does
  // not subscribe to it and is not drawn again when that store changes.
  return (
    <>
      <Rows>
        <SettingCheck
          setting="transactionMode"
          caption="Transactions"
          hint="Commit or roll back from the toolbar. Edit batches use their own transaction (or a savepoint if one is already open)."
        >
          Wrap every query in a transaction
        </SettingCheck>
        <PgBinDirRow />
        <CommandLineRow />
      </Rows>
      <SubHeading>About</SubHeading>
      <Rows>
        <AboutRows />
        <div className="flex items-center gap-3 pl-34">
          <Button
            type="button"
            size="sm"
            className="shrink-0"
            onClick={() => useSupportBundle.getState().openDialog()}
          >
            Create support bundle…
          </Button>
          <Hint>
            A zip of logs, versions and settings to send when something goes wrong. You review every
            file first; nothing is uploaded.
          </Hint>
        </div>
        <Hint className="pl-34">Preferences are stored locally on this computer.</Hint>
      </Rows>
    </>
  )
}
