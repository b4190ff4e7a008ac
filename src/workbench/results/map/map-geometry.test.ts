import { expect, test } from 'vitest'
import type { QueryResult } from '../../../shared/results/query-result'
import { firstGeoJsonColumn, projection, tryParseGeoJson, widened } from './map-geometry'

const point = '{"type":"Point","coordinates":[3,4,99]}'

test.each<[string, unknown, string | undefined]>([
  ['a point with a height', point, 'points'],
  ['a feature of a JSON column', { type: 'Feature', geometry: JSON.parse(point) }, 'points'],
  ['an area', { type: 'Polygon', coordinates: [[[0, 0], [1, 0], [0, 0]]] }, 'areas'], // prettier-ignore
  ['a collection', '{"type":"GeometryCollection","geometries":[]}', undefined],
  ['a list too shallow for its kind', '{"type":"LineString","coordinates":[1,2]}', undefined],
  ['a missing coordinate', '{"type":"Point","coordinates":[1]}', undefined],
  ['the bytes of a geometry', '0101000000', undefined],
])('%s', (_name, value, kind) => expect(tryParseGeoJson(value)?.kind).toBe(kind))

test('a single point lies in the middle of two units', () => {
  const geometry = tryParseGeoJson(point)
  const box = geometry && widened(undefined, geometry)
  expect(box).toEqual({ minX: 3, minY: 4, maxX: 3, maxY: 4 })
  expect(box && projection(box)([3, 4])).toEqual([180, 180])
})

test('the column that can be drawn is found, else the first that might be', () => {
  const result = (geoJson: string | null) =>
    ({
      columns: ['int4', 'geometry', 'text'].map((dataTypeName) => ({ name: 'c', dataTypeName })),
      rows: [
        [1, '01010000', null],
        [2, '01010000', geoJson],
      ],
    }) as unknown as QueryResult
  expect(firstGeoJsonColumn(result(point))).toBe(2)
  expect(firstGeoJsonColumn(result(null))).toBe(1)
})
