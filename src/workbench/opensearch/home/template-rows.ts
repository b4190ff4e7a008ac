// Lists the templates and data streams from which new indexes get their settings.

import { isRecord } from '../../../shared/is-record'
import { askCluster } from '../ask-cluster'

/**
 * One line of the templates table. The patterns are joined into text for display, while the
 * document stays as the cluster gave it, so a selected row can be shown in full without another
 * request.
 */
export interface TemplateRow {
  readonly kind: 'Index template' | 'Component template' | 'Legacy template' | 'Data stream'
  readonly name: string
  readonly patterns: string // for a data stream, its indexes
  readonly document: unknown
}

/** A cluster knows only some of the kinds. Fails when it answers for none. */
export async function readTemplates(): Promise<readonly TemplateRow[]> {
  // The order is fixed: the answers are taken apart by position below, so a path moved here must
  // move there too.
  const paths = ['/_index_template', '/_component_template', '/_template', '/_data_stream']
  // Settling each request on its own keeps the kinds that answer when another is refused or
  // unknown.
  const answers = await Promise.allSettled(paths.map((path) => askCluster({ method: 'GET', path })))
  const [first] = answers
  // Checking the first answer by itself gives access to its reason. One fulfilled answer is enough
  // to go on.
  if (first?.status === 'rejected' && answers.every(({ status }) => status === 'rejected')) {
    throw first.reason
  }
  // A rejected answer, or a body that is no object, becomes an empty record and so adds no rows.
  const [templates = {}, components = {}, legacy = {}, streams = {}] = answers.map((answer) =>
    answer.status === 'fulfilled' && isRecord(answer.value.body) ? answer.value.body : {},
  )
  return [
    ...listOf(templates.index_templates).map(({ name, index_template: document }) =>
      row('Index template', name, document, patternsOf(document)),
    ),
    ...listOf(components.component_templates).map(({ name, component_template: document }) =>
      row('Component template', name, document),
    ),
    ...Object.entries(legacy).map(([name, document]) =>
      row('Legacy template', name, document, patternsOf(document)),
    ),
    ...listOf(streams.data_streams).map((stream) => {
      // The indexes behind the stream take the place that patterns have in a template.
      const indices = listOf(stream.indices).map((index) => index.index_name)
      return row('Data stream', stream.name, stream, indices)
    }),
  ]
}

function row(
  kind: TemplateRow['kind'],
  name: unknown,
  document: unknown,
  patterns: readonly unknown[] = [],
): TemplateRow {
  return { kind, name: String(name), document, patterns: patterns.join(', ') }
}

/**
 * Index templates reach this as their inner document and legacy ones as the whole entry, since
 * both hold index_patterns at that level.
 */
function patternsOf(template: unknown): unknown[] {
  const patterns = isRecord(template) ? template.index_patterns : undefined
  return Array.isArray(patterns) ? patterns : []
}

/**
 * Entries that are not objects are dropped, so the callers can read properties without a check.
 */
function listOf(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}
