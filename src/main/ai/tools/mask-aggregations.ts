// Masks what OpenSearch has computed for a model. A bucket only says "key", so the field that it comes from is looked
// up in the request.

import { isRecord } from '../../../shared/is-record'
import { sensitiveKindByName } from '../../../shared/masking/sensitive-name'
import type { OsHit } from '../../../shared/opensearch/records'

export type MaskNamed = (name: string, value: unknown) => unknown

/** Masks the values by which each hit was sorted. They repeat a field of the document, without its name. */
export function maskSortValues(
  body: string,
  hits: readonly OsHit[],
  mask: MaskNamed,
): readonly unknown[] {
  const request = parsed(body)
  const sorts = isRecord(request) ? [request.sort ?? []].flat() : []
  const fields = sorts.map((sort) => {
    if (!isRecord(sort)) return String(sort)
    const words = JSON.stringify(sort).match(/[\w.]+/g) ?? []
    return words.find((word) => sensitiveKindByName(word)) ?? Object.keys(sort)[0] ?? ''
  })
  return hits.map((hit) => {
    if (!Array.isArray(hit.sort)) return hit
    return { ...hit, sort: hit.sort.map((value, place) => mask(fields[place] ?? '', value)) }
  })
}

/** `body` is the request, as JSON. */
export function maskAggregations(body: string, aggregations: unknown, mask: MaskNamed): unknown {
  return maskEach(requested(parsed(body)), aggregations, mask)
}

function maskEach(asked: Aggregations, answers: unknown, mask: MaskNamed): unknown {
  if (!isRecord(answers)) return answers
  return Object.fromEntries(
    Object.entries(answers).map(([name, answer]) => [name, maskAnswer(asked[name], answer, mask)]),
  )
}

function maskAnswer(asked: unknown, answer: unknown, mask: MaskNamed): unknown {
  if (!isRecord(answer)) return mask(fieldOf(asked), answer)
  const inner = requested(asked)
  return Object.fromEntries(
    Object.entries(answer).map(([part, value]) => {
      if (part === 'buckets') return [part, maskBuckets(asked, value, mask)]
      if (Object.hasOwn(inner, part)) return [part, maskAnswer(inner[part], value, mask)]
      if (part === 'hits' || part === 'top') return [part, mask('', value)] // documents have names of their own
      return [part, COUNTS.test(part) || isCount(asked) ? value : mask(fieldOf(asked), value)]
    }),
  )
}

function maskBuckets(asked: unknown, buckets: unknown, mask: MaskNamed): unknown {
  if (isRecord(buckets)) return maskAll(asked, buckets, mask) // an object when the request names its buckets
  if (!Array.isArray(buckets)) return buckets
  return buckets.map((bucket) => maskAnswer(asked, bucket, mask))
}

function maskAll(asked: unknown, buckets: Record<string, unknown>, mask: MaskNamed): unknown {
  return Object.fromEntries(
    Object.entries(buckets).map(([name, bucket]) => [name, maskAnswer(asked, bucket, mask)]),
  )
}

type Aggregations = Record<string, unknown>

const COUNTS = /^(?:doc_count|doc_count_error_upper_bound|sum_other_doc_count|meta|bg_count|score)$/

function isCount(asked: unknown): boolean {
  return isRecord(asked) && ('value_count' in asked || 'cardinality' in asked)
}

function requested(asked: unknown): Aggregations {
  if (!isRecord(asked)) return {}
  const inner = asked.aggs ?? asked.aggregations
  return isRecord(inner) ? inner : {}
}

/** Returns the field that an aggregation reads. When it reads several, a sensitive one counts. */
function fieldOf(asked: unknown): string {
  if (!isRecord(asked)) return ''
  const own = Object.entries(asked).filter(([part]) => !/^(?:aggs|aggregations|meta)$/.test(part))
  const fields = fieldsIn(own.map(([, settings]) => settings))
  return fields.find((field) => sensitiveKindByName(field)) ?? fields[0] ?? ''
}

function fieldsIn(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(fieldsIn)
  if (!isRecord(value)) return []
  return Object.entries(value).flatMap(([name, part]) => {
    if (name === 'field' && typeof part === 'string') return [part]
    return name === 'script' ? (JSON.stringify(part).match(/\w+/g) ?? []) : fieldsIn(part)
  })
}

function parsed(body: string): unknown {
  try {
    return JSON.parse(body)
  } catch {
    return undefined
  }
}
