// Which keys are large, which are hot, and which prefixes hold the memory? Asked only on request, since it walks the
// keys.

import { useMemo, useState } from 'react'
import { typeableKey } from '../../../redis/key-label'
import { redisScope } from '../../../store/redis/redis-scope'
import { useShownError } from '../../../store/presentation/use-shown-error'
import { useSession } from '../../../store/use-session'
import { Badge } from '../../../ui/badge'
import { Button } from '../../../ui/button'
import { FieldError } from '../../../ui/field-error'
import { SectionHeading } from '../../../ui/section-heading'
import { CheckSection } from '../../result/check-section'
import { countText, percentText, sizeText } from '../../result/figures'
import type { HealthTable } from '../../result/health-result'
import { ResultTable } from '../../result/result-table'
import { largestKeys } from './big-keys'
import { prefixPattern, prefixTree, type PrefixNode } from './prefix-tree'
import { SampleForm } from './sample-form'
import { Treemap } from './treemap'
import type { KeySample, useKeySample } from './use-key-sample'

const TITLE = 'Big keys, hot keys and memory by prefix'
/**
 * The limit for both tables, prefixes and largest keys.
 */
const ROWS = 15

export interface SampleSectionProps {
  sampling: ReturnType<typeof useKeySample>
  db: number
}

/**
 * The pattern lives here because two children write it: the form as the user types, and the chosen
 * prefix through its button. It is trimmed only when a run starts, so spaces can be typed freely.
 */
export function SampleSection({ sampling, db }: SampleSectionProps) {
  const { sample, running, error, run, stop } = sampling
  const shownError = useShownError()
  const [match, setMatch] = useState('')
  // A sample that scanned no keys still gets its badge with the count of 0, but no findings, since
  // there would be nothing to add up.
  return (
    <section aria-label={TITLE} className="flex flex-col gap-3">
      <SectionHeading action={sample && <Extent sample={sample} db={db} />}>{TITLE}</SectionHeading>
      <SampleForm
        match={match}
        onMatchChange={setMatch}
        running={running}
        onRun={(most) => void run({ most, match: match.trim(), db })}
        onStop={stop}
      />
      <p className="text-12 text-fg-3">
        Sampling uses SCAN (never KEYS) and read-only commands, so it is safe on a busy server, but
        a bigger sample takes longer. Stop at any time to keep what was scanned.
      </p>
      {error !== null && <FieldError>{shownError(error)}</FieldError>}
      {sample && sample.keys.scanned > 0 && <Findings sample={sample} onMatch={setMatch} />}
    </section>
  )
}

/**
 * `db` is the database on screen and `sample.db` the one the sample came from. They differ once
 * the user switches after a run: a sample of database 2 seen from database 0 is marked "in db2".
 */
function Extent({ sample, db }: { sample: KeySample; db: number }) {
  const { scanned, cancelled } = sample.keys
  const scope = useSession(redisScope)
  return (
    <>
      {cancelled && <Badge tone="warn">stopped early, partial results</Badge>}
      <Badge>
        {countText(scanned)} keys sampled{sample.db !== db && ` in db${sample.db}`}
        {scope}
      </Badge>
    </>
  )
}

function Findings({ sample, onMatch }: { sample: KeySample; onMatch: (match: string) => void }) {
  const { keys, bigKeys, hotKeys } = sample
  // Depends on the keys alone. When only the hot keys of a sample change, the tree remains the
  // same object, which the selection below relies on.
  const tree = useMemo(() => prefixTree(keys.samples), [keys])
  // The selection remembers the tree it was made in. A new set of keys gives a new tree, so the
  // comparison fails and the old path counts as not selected, without an effect to reset it. A
  // path alone could name a prefix that the new sample lacks.
  const [selection, setSelection] = useState<{ of: PrefixNode; path: string } | null>(null)
  const selected = selection?.of === tree ? selection.path : null
  // The treemap and the prefix table share one tree. When fewer samples were kept than scanned, a
  // line says so, because the sums then cover only part of the scanned keys.
  return (
    <>
      <Treemap
        prefixes={tree.children}
        selected={selected}
        onSelect={(path) => setSelection({ of: tree, path })}
      />
      {tree.children.length > 0 && <ChosenPrefix path={selected} onMatch={onMatch} />}
      <ResultTable table={prefixTable(tree)} label="Top prefixes" />
      {keys.scanned > keys.samples.length && (
        <p className="text-12 text-fg-3">
          Prefixes are added up from the {countText(keys.samples.length)} largest of the sampled
          keys.
        </p>
      )}
      <CheckSection title="Big keys" result={bigKeys} isLoading={false} />
      <ResultTable table={largestTable(keys.samples)} label="Largest sampled keys" />
      <CheckSection title="Hot keys" result={hotKeys} isLoading />
    </>
  )
}

interface ChosenPrefixProps {
  path: string | null
  onMatch: (match: string) => void
}

/**
 * Shows the prefix clicked in the treemap and offers its pattern. The button only fills in the
 * form; a new sample still has to be started there.
 */
function ChosenPrefix({ path, onMatch }: ChosenPrefixProps) {
  // Null has two causes: nothing is selected, or the prefix has no pattern, as with "(no prefix)".
  // The second still shows its name, but no button. `path` is compared with null because an empty
  // string is a valid prefix, that of a key such as ":y:z".
  const pattern = path === null ? null : prefixPattern(path)
  return (
    <p className="flex h-5.5 items-center gap-2 text-12 text-fg-2">
      {path === null ? (
        'Click a rectangle to see its prefix. Area is memory.'
      ) : (
        <span className="truncate font-mono text-fg select-text">
          {pattern ?? typeableKey(path)}
        </span>
      )}
      {pattern !== null && (
        <Button type="button" size="xs" onClick={() => onMatch(pattern)}>
          Use as MATCH
        </Button>
      )}
    </p>
  )
}

/**
 * Lists the top level of the tree only, which is already sorted by memory. The share is taken from
 * the bytes of the root, so 3 MB of 12 MB gives 25, and the rows need not add up to 100 when
 * prefixes are cut off. A total of 0 gives 0 instead of a division by zero.
 */
function prefixTable({ children, bytes: all }: PrefixNode): HealthTable {
  return {
    columns: [
      { key: 'path', label: 'Top prefixes', width: 320 },
      { key: 'keys', label: 'Keys', align: 'right', width: 90 },
      { key: 'memory', label: 'Memory', align: 'right', width: 110 },
      { key: 'share', label: 'Share', align: 'right', width: 80 },
    ],
    rows: children.slice(0, ROWS).map(({ path, count, bytes }) => ({
      path: typeableKey(path),
      keys: countText(count),
      memory: sizeText(bytes),
      share: percentText(all > 0 ? (bytes / all) * 100 : 0, 0),
    })),
  }
}

/**
 * Unlike the findings on big keys, this has no minimum size, so it lists keys even when none is
 * big. Those without a known size are dropped by `largestKeys`.
 */
function largestTable(samples: KeySample['keys']['samples']): HealthTable {
  return {
    columns: [
      { key: 'key', label: 'Key', width: 380 },
      { key: 'type', label: 'Type', width: 80 },
      { key: 'memory', label: 'Memory', align: 'right', width: 110 },
    ],
    rows: largestKeys(samples, ROWS).map(({ key, type, bytes }) => ({
      key: typeableKey(key),
      type,
      memory: sizeText(bytes),
    })),
  }
}
