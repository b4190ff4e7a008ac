/*
 * Draws chart points as an SVG with tick lines, one group per series, labels below and a legend.
 * The drawing measures its own width first; the plot width, the step between points and the legend
 * step follow from it. A single scale, built from the values of all series, is shared by ticks,
 * bars and lines, so they agree on where zero lies. A series is known by its index, which picks
 * its value in each point, its colour and its place in the legend.
 */
import { useEffect, useRef, useState, type ReactNode } from 'react'
import type { ChartPoint } from './build-series'
import { BOX, formatTick, PLOT, scaleOf, type Scale } from './chart-scale'

export type ChartKind = 'bar' | 'line' | 'area'

/**
 * Parts of the way from the bottom of the scale to its top, as scale.at expects them.
 */
const TICKS = [0, 0.25, 0.5, 0.75, 1]
const LABELS = 8
const LABEL_CHARS = 14
/**
 * An estimate in units of the box, used to tell how much text fits without measuring it.
 */
const CHAR_WIDTH = 6
const LEGEND_STEP = 110
const NARROWEST = 240

/**
 * Five colours take turns: the sixth series, index 5, has the colour of the first again.
 */
const colourOf = (series: number) => `var(--chart-${(series % 5) + 1})`

interface DrawingProps {
  readonly kind: ChartKind
  readonly points: readonly ChartPoint[]
  /**
   * Must be in the same order as the values of each point, since one index reads both.
   */
  readonly names: readonly string[] // of the series
}

/** The points in a box of 720 × 280. In a narrow view it is less wide, so that its words stay readable. */
export function ChartDrawing({ kind, points, names }: DrawingProps) {
  const [box, boxWidth] = useBoxWidth()
  const width = boxWidth - PLOT.left - PLOT.right
  const scale = scaleOf(points)
  // Bars need a slot per point, while a line needs the gaps between points. In the full plot width
  // of 656, five points are 131.2 apart as bars and 164 apart as a line. The lower bound of 1
  // keeps a single point from dividing by zero.
  const step = width / Math.max(1, kind === 'bar' ? points.length : points.length - 1)
  // Entries move closer when they would not fit: eight series get 656 / 8 = 82 instead of 110.
  const legendStep = Math.min(LEGEND_STEP, width / names.length)
  return (
    <svg
      ref={box}
      role="img"
      aria-label="Chart"
      viewBox={`0 0 ${boxWidth} ${BOX.height}`}
      className="h-70 w-full overflow-visible font-mono text-[10px]"
    >
      <title>Chart</title>
      <Ticks scale={scale} width={width} />
      {names.map((name, series) => (
        <g key={name} style={{ color: colourOf(series) }}>
          {kind === 'bar' ? (
            <Bars points={points} series={series} count={names.length} scale={scale} slot={step} />
          ) : (
            <Line
              points={points}
              series={series}
              scale={scale}
              step={step}
              isArea={kind === 'area'}
            />
          )}
        </g>
      ))}
      <AxisLabels points={points} step={step} offset={kind === 'bar' ? step / 2 : 0} />
      {names.map((name, series) => (
        <g key={name} transform={`translate(${PLOT.left + series * legendStep} 276)`}>
          <rect y={-8} width={10} height={3} rx={1} fill={colourOf(series)} />
          <text x={14} y={-4} className="fill-fg-2">
            {shortened(name, Math.floor(legendStep / CHAR_WIDTH) - 3)}
          </text>
        </g>
      ))}
    </svg>
  )
}

/**
 * Returns a ref for the SVG and the width its viewBox should have. The measured width is kept
 * between 240 and 720: a view 500 wide gets a box of 500, and one 150 wide gets 240 and is scaled
 * down.
 */
function useBoxWidth() {
  const box = useRef<SVGSVGElement>(null)
  const [width, setWidth] = useState(BOX.width)
  useEffect(() => {
    const sizes = new ResizeObserver(([size]) => {
      const shown = size?.contentRect.width
      // A width of 0, as for an element that is not displayed, is passed over, so the last width
      // stays.
      if (shown) setWidth(Math.min(BOX.width, Math.max(NARROWEST, shown)))
    })
    sizes.observe(box.current!)
    return () => sizes.disconnect()
  }, [])
  return [box, width] as const
}

function Ticks({ scale, width }: { scale: Scale; width: number }) {
  return TICKS.map((part) => {
    const value = scale.at(part)
    // The place comes from the value and not from the part, because scale.at may turn a tiny value
    // into 0. The line then lies where zero is and matches its text.
    const y = scale(value)
    return (
      <g key={part}>
        <line
          x1={PLOT.left}
          x2={PLOT.left + width}
          y1={y}
          y2={y}
          stroke="var(--line)"
          strokeDasharray={part === 0 ? undefined : '2 3'}
        />
        <text x={42} y={y + 3} textAnchor="end" className="fill-fg-3">
          {formatTick(value)}
        </text>
      </g>
    )
  })
}

interface SeriesProps {
  readonly points: readonly ChartPoint[]
  readonly series: number
  readonly scale: Scale
}

function Bars({
  points,
  series,
  count,
  scale,
  slot,
}: SeriesProps & { count: number; slot: number }) {
  // With slots of 131.2 and two series, a bar is 63.6 wide and the next begins 64.6 further on,
  // which leaves a gap of 1. Where slots are narrow the result would be negative, so a bar keeps a
  // width of at least 1.
  const width = Math.max(1, slot / count - 2)
  return points.map(({ values }, index) => {
    const value = values[series]
    if (value == null) return null
    const x = PLOT.left + index * slot + series * (width + 1) + 2
    // A value of 0 still shows as a thin bar. The upper edge is the higher of the value and zero,
    // so negative bars hang down from the zero line.
    const height = Math.max(1, Math.abs(scale(value) - scale(0)))
    return (
      <rect
        key={index}
        x={x}
        width={width}
        height={height}
        y={scale(Math.max(0, value))}
        fill="currentColor"
        opacity={0.85}
      />
    )
  })
}

/** Draws one series. A value that has no place on the scale breaks the line. */
function Line({
  points,
  series,
  scale,
  step,
  isArea,
}: SeriesProps & { step: number; isArea: boolean }): ReactNode {
  const parts: [x: number, y: number][][] = [[]]
  for (const [index, { values }] of points.entries()) {
    const value = values[series]
    // The next value starts a new part: 4, null, 6 gives two parts of one point each. Nulls at the
    // start or in a row leave empty parts, which are filtered out below.
    if (value == null) parts.push([])
    else parts.at(-1)!.push([PLOT.left + index * step, scale(value)])
  }
  return parts
    .filter((part) => part.length > 0)
    .map((part) => {
      const path = part.map(([x, y]) => `${x.toFixed(1)},${y.toFixed(1)}`).join(' L')
      // Empty parts are gone, so both ends exist. The x of the first point is also the key, as no
      // two parts share a point.
      const [first, last] = [part[0]!, part.at(-1)!]
      // The area is closed along the zero line, not along the bottom of the plot, so negative
      // values fill upwards to it.
      const zero = scale(0).toFixed(1)
      return (
        <g key={first[0]}>
          {isArea && (
            <path
              d={`M${path} L${last[0].toFixed(1)},${zero} L${first[0].toFixed(1)},${zero} Z`}
              fill="currentColor"
              opacity={0.18}
            />
          )}
          <path d={`M${path}`} fill="none" stroke="currentColor" strokeWidth={1.6} />
        </g>
      )
    })
}

function AxisLabels({
  points,
  step,
  offset,
}: {
  points: readonly ChartPoint[]
  step: number
  offset: number
}) {
  const labels = points.map(({ label }) => shortened(label))
  const widest = CHAR_WIDTH * Math.max(0, ...labels.map((label) => label.length + 1))
  // Shows every n-th label, by the count of points or by the widest text, whichever thins more.
  // For 200 points with dates of 10 characters, the count gives 200 / 8 = 25. The text needs 66
  // units at a step of about 3.3, which gives 21, so every 25th is shown.
  const every = Math.max(1, Math.floor(points.length / LABELS), Math.ceil(widest / step))
  return labels.map(
    (label, index) =>
      index % every === 0 && (
        <text
          key={index}
          x={PLOT.left + index * step + offset}
          y={258}
          textAnchor="middle"
          className="fill-fg-3"
        >
          {label}
        </text>
      ),
  )
}

/**
 * The ellipsis counts towards the room: at 14, a longer text keeps 13 characters. A room below 2,
 * possible in a crowded legend, is raised to 2.
 */
function shortened(text: string, room = LABEL_CHARS): string {
  const chars = Math.max(2, Math.min(LABEL_CHARS, room))
  return text.length > chars ? `${text.slice(0, chars - 1)}…` : text
}
