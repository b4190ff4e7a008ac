import { CornerDownRight } from 'lucide-react'
import { useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import { runSqlIn } from '../../store/query/run-sql-in'
import { useSession } from '../../store/use-session'
import { Popover, PopoverAnchor, PopoverContent } from '../../ui/popover'
import { Seg } from './capsule-parts'

/** Says in which schema SQL runs while the sidebar lists another one, and lets it run there with one press. */
export function PlaceOfSql({ listed, place }: { listed: string; place: string }) {
  const [isAsked, setAsked] = useState(false)
  const [refusal, setRefusal] = useState<string>()
  const where = place === '' ? 'no schema' : place

  async function runHere() {
    setAsked(true)
    setRefusal(undefined)
    await runSqlIn(useSession.getState, listed).catch((error) => setRefusal(errorText(error)))
    setAsked(false)
  }

  return (
    <Popover open={refusal !== undefined} onOpenChange={() => setRefusal(undefined)}>
      <span className="flex min-w-0 shrink-0 items-center font-medium in-data-[dropped~=here]:shrink">
        <span aria-hidden className="px-1.5 opacity-45">
          ·
        </span>
        <span className="shrink-0">SQL runs in&nbsp;</span>
        <Seg className="max-w-48 in-data-[dropped~=object]:max-w-32" title={where}>
          {where}
        </Seg>
      </span>
      <PopoverAnchor asChild>
        <button
          type="button"
          data-runs=""
          disabled={isAsked}
          title={`Run SQL here: look up tables in ${listed} first`}
          aria-label="Run SQL here"
          onClick={() => void runHere()}
          className="ml-2 flex h-5.5 shrink-0 items-center gap-1 rounded-pill px-2 text-12 inset-ring inset-ring-current/30 outline-none hover:bg-current/10 focus-visible:shadow-focus disabled:opacity-40"
        >
          <CornerDownRight className="size-3" />
          <span className="in-data-[dropped~=here]:hidden">Run SQL here</span>
        </button>
      </PopoverAnchor>
      <PopoverContent aria-label={`SQL still runs in ${where}`} className="w-80 whitespace-normal">
        <div role="alert">
          <p className="font-medium">SQL still runs in {where}</p>
          <p className="mt-1 wrap-anywhere text-fg-2">{refusal}</p>
        </div>
      </PopoverContent>
    </Popover>
  )
}
