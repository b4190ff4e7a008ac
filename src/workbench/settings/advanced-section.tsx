import { CommandLineRow } from './command-line-row'
import { PgBinDirRow } from './pg-bin-dir-row'
import { Rows, SettingCheck } from './setting-rows'

/** What few people change. */
export function AdvancedSection() {
  return (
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
  )
}
