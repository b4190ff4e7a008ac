import { Map as MapIcon } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { counted } from '../../../shared/plural'
import { Button } from '../../ui/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { EmptyState } from '../../ui/empty-state'
import { Label } from '../../ui/label'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { Spinner } from '../../ui/spinner'
import type { DialogProps } from '../tool-props'
import { MASKED_HINT, useMaskedColumns } from '../use-masked-columns'
import { drawMap, readFeatures, type MapFeatures } from './draw-map'
import {
  firstGeoJsonColumn,
  isSpatial,
  MAP_HEIGHT,
  MAP_WIDTH,
  mayHoldGeoJson,
  type BoundingBox,
} from './map-geometry'

/** Draws the geometries of a column, without a background map. */
export function PostGisDialog({ result, open, onOpenChange }: DialogProps) {
  const [picked, setPicked] = useState<number | null>(null)
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-190 gap-3">
        <DialogHeader>
          <DialogTitle className="flex items-center gap-2">
            <MapIcon className="size-4" />
            Map preview
          </DialogTitle>
          <DialogDescription className="sr-only">
            Preview GeoJSON geometries from a result column on a map.
          </DialogDescription>
        </DialogHeader>
        <MapOfColumn result={result} picked={picked} onPick={setPicked} />
        <DialogFooter>
          <Button type="button" onClick={() => onOpenChange(false)}>
            Close
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

function MapOfColumn({
  result,
  picked,
  onPick,
}: Pick<DialogProps, 'result'> & { picked: number | null; onPick: (column: number) => void }) {
  const { columns } = result
  const automatic = useMemo(() => firstGeoJsonColumn(result), [result])
  const pickedColumn = picked === null ? undefined : columns[picked]
  const column =
    picked !== null && pickedColumn && mayHoldGeoJson(pickedColumn) ? picked : automatic
  const isMasked = useMaskedColumns(result).has(column ?? -1)
  const features = useFeatures(result, isMasked ? undefined : column)
  const shown = column === undefined ? undefined : columns[column]
  return (
    <>
      <div className="flex items-center gap-2">
        <Label htmlFor="map-column">Geometry column</Label>
        <Select
          value={column === undefined ? '' : String(column)}
          onValueChange={(value) => onPick(Number(value))}
        >
          <SelectTrigger id="map-column" className="w-64">
            <SelectValue placeholder="Pick a column…" />
          </SelectTrigger>
          <SelectContent>
            {columns.map(({ name, dataTypeName }, index) => (
              <SelectItem key={index} value={String(index)}>
                {name || '?column?'} ({dataTypeName})
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
        <span className="text-12 text-fg-2">
          Wrap in <code className="font-mono">ST_AsGeoJSON(geom)</code> if needed
        </span>
      </div>
      <div className="flex h-90 items-center justify-center overflow-hidden rounded-sm border border-line bg-background">
        {features === undefined && column !== undefined && !isMasked && (
          <Spinner aria-label="Loading" />
        )}
        {(features?.geometries.length === 0 || column === undefined || isMasked) && (
          <EmptyState
            title="No features"
            hint={
              isMasked
                ? MASKED_HINT
                : shown && isSpatial(shown)
                  ? 'geometry / geography columns arrive as WKB hex. Select ST_AsGeoJSON(your_column) instead.'
                  : 'No GeoJSON features found in the selected column.'
            }
          />
        )}
        {features?.box && <MapCanvas features={features} />}
      </div>
      <p role="status" className="text-12 text-fg-2 tabular-nums">
        {features && counted(features.geometries.length, 'feature') + boxText(features.box)}
      </p>
    </>
  )
}

function useFeatures(
  result: DialogProps['result'],
  column: number | undefined,
): MapFeatures | undefined {
  const [read, setRead] = useState<MapFeatures & { of: unknown; column: number }>()
  useEffect(() => {
    if (column === undefined) return
    const stop = new AbortController()
    void readFeatures(result, column, stop.signal).then(
      (features) => features && setRead({ ...features, of: result, column }),
    )
    return () => stop.abort()
  }, [result, column])
  return read?.of === result && read.column === column ? read : undefined
}

function MapCanvas({ features }: { features: MapFeatures }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    if (!canvas.current) return
    const stop = new AbortController()
    void drawMap(canvas.current, features, stop.signal)
    return () => stop.abort()
  }, [features])
  const density = Math.max(1, Math.ceil(window.devicePixelRatio))
  return (
    <canvas
      ref={canvas}
      role="img"
      aria-label="Map"
      title="Map preview"
      width={MAP_WIDTH * density}
      height={MAP_HEIGHT * density}
      className="max-h-full max-w-full text-(--chart-1)"
    />
  )
}

function boxText(box: BoundingBox | undefined): string {
  if (!box) return ''
  const [minX, minY, maxX, maxY] = [box.minX, box.minY, box.maxX, box.maxY].map((n) => n.toFixed(2))
  return ` · bbox [${minX}, ${minY}] → [${maxX}, ${maxY}]`
}
