/*
 * Shows the swarm pyramid, or a note in its place while it loads, when it failed or when it is
 * empty. The pyramid goes through `pyramidLabelLayout`, whose places and paths are drawn as they
 * come. Hovers and selections leave through callbacks and return as ids, from which it is worked
 * out what to highlight and what to inspect. Zoom and pan belong to `ZoomAndPan`, which finds its
 * elements by `svg`, `output`, `data-zoomed-part` and `data-zoom-by`, so these have to stay inside
 * the `Port`.
 */
import { Port } from '#platform/page/index.ts'
import type { SwarmPyramid as Pyramid, SwarmPyramidGroup } from '#shared/swarm/pyramid.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing, type StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import './pyramid.css'
import { PyramidGroup } from './pyramid-group.tsx'
import { FONT_SIZE, HEIGHT, pyramidLabelLayout, WIDTH } from './pyramid-layout.ts'
import { ZoomAndPan } from './pyramid-zoom.ts'

export interface SwarmPyramidProps {
  readonly pyramid: Pyramid | null
  readonly loading?: boolean
  /** Why it couldn't be loaded. */
  readonly error?: string | null
  /**
   * Goes before `selectedId` in what is highlighted and inspected.
   */
  readonly hoveredId?: string | null
  readonly selectedId?: string | null
  /** Whether the person is part of a group. */
  readonly isMine?: (group: SwarmPyramidGroup) => boolean
  readonly testId?: string
  readonly onHover: (groupId: string | null) => void
  readonly onSelect: (groupId: string) => void
  readonly onRetry: () => void
}

/** How people all over the world find and share models, drawn so that one can look closer. */
export const SwarmPyramid = (props: SwarmPyramidProps) => {
  const { pyramid, loading, error, testId = 'driftmark-swarm-pyramid', onRetry } = props
  // Groups that are there win over `loading` and `error`, so a reload or its failure doesn't take
  // the drawing away. Without groups the layout would have no extent to fit, hence the check of
  // the length.
  if (pyramid && pyramid.groups.length > 0) return <Drawing {...props} pyramid={pyramid} testId={testId} />
  // Comes before the error, so that a retry shows as loading even if the last error is still set.
  if (loading) {
    return <Nothing testId={testId} state="loading" ring={{ state: 'working' }} text="Loading swarm pyramid" />
  }
  if (!error) return <Nothing testId={testId} state="empty" ring={{ state: 'idle' }} text="No swarm data" />
  return (
    <Nothing
      testId={testId}
      state="error"
      ring={{ state: 'semantic', tone: 'alert' }}
      text="Swarm pyramid unavailable"
      reason={error}
      onRetry={onRetry}
    />
  )
}

interface NothingProps {
  readonly testId: string
  readonly state: 'loading' | 'error' | 'empty'
  readonly ring: StatusRingProps
  readonly text: string
  readonly reason?: string
  /**
   * The button shows only if this is given, which is the case for the error alone.
   */
  readonly onRetry?: () => void
}

const Nothing = ({ testId, state, ring, text, reason, onRetry }: NothingProps) => (
  <div class="vx-pyramid-nothing" role="status" data-state={state} data-testid={testId}>
    <StatusRing {...ring} decorative />
    <p>{text}</p>
    {reason && <p class="vx-pyramid-reason">{reason}</p>}
    {onRetry && (
      <Button color="secondary" variant="outline" size="sm" testId={`${testId}-retry`} onClick={onRetry}>
        Retry
      </Button>
    )}
  </div>
)

interface DrawingProps extends SwarmPyramidProps {
  readonly pyramid: Pyramid
  readonly testId: string
}

const Drawing = ({ pyramid, hoveredId, selectedId, isMine, testId, onHover, onSelect }: DrawingProps) => {
  // Needed before the layout, which keeps room above marked groups for the word "You".
  const mine = new Set(pyramid.groups.filter((group) => isMine?.(group)).map(({ id }) => id))
  const { groups, flows } = pyramidLabelLayout(pyramid, mine)
  // When a hover ends, this falls back to the selected group. An id that no group has yields
  // nothing, as if nobody looked at anything.
  const looked = groups.find(({ group }) => group.id === (hoveredId ?? selectedId))?.group
  // The group looked at and the other ends of its flows. With flows a-b and b-c, looking at a
  // gives a and b. The flows are those of the layout, which drops the ones between two bands, so a
  // band doesn't bring in its neighbours.
  const near =
    looked &&
    new Set([
      looked.id,
      ...flows.flatMap(({ flow: { from, to } }) => ([from, to].includes(looked.id) ? [from, to] : [])),
    ])
  // A flow is near only if both its ends are: in the example above a-b is, b-c isn't. While
  // nothing is looked at there is no set, and everything counts as near.
  const isNear = (...ids: string[]) => (ids.every((id) => near?.has(id) ?? true) ? 'true' : 'false')
  // The bar stands for the flows between bands. It takes its place across and its colour from the
  // first one and spans from the highest to the lowest, so it takes two bands to draw it.
  const bands = groups.filter(({ group }) => group.kind === 'dht-band')
  const { categories, peers } = pyramid.totals
  const label = `Driftmark global swarm pyramid (${categories} categories, ${peers} peers)`
  return (
    <div class="vx-pyramid" data-state="ready" data-testid={testId}>
      <Port of={ZoomAndPan}>
        <div class="vx-pyramid-stage" data-testid={`${testId}-stage`}>
          {/* biome-ignore lint/a11y/useSemanticElements: a drawing, no fields of a form */}
          <svg viewBox={`0 0 ${WIDTH} ${HEIGHT}`} font-size={FONT_SIZE} role="group" aria-label={label}>
            <g data-zoomed-part="" data-looking={near && ''} data-testid={`${testId}-viewport`}>
              {flows.map(({ id, flow, path, width }) => (
                <path
                  key={id}
                  class="vx-pyramid-flow"
                  d={path}
                  stroke={flow.color}
                  stroke-width={width.toFixed(2)}
                  data-near={isNear(flow.from, flow.to)}
                  data-testid={`${testId}-flow-${safeId(id)}`}
                >
                  <title>{flow.count.toLocaleString('en-US')}</title>
                </path>
              ))}
              {bands.length > 1 && (
                <line
                  class="vx-pyramid-bar"
                  x1={bands[0]!.x}
                  x2={bands[0]!.x}
                  y1={Math.min(...bands.map(({ y }) => y))}
                  y2={Math.max(...bands.map(({ y }) => y))}
                  stroke={bands[0]!.group.color}
                  data-near={bands.some(({ group }) => isNear(group.id) === 'true') ? 'true' : 'false'}
                />
              )}
              {groups.map((placed) => (
                <PyramidGroup
                  key={placed.group.id}
                  placed={placed}
                  isMine={mine.has(placed.group.id)}
                  isSelected={placed.group.id === selectedId}
                  near={isNear(placed.group.id)}
                  testId={`${testId}-group-${safeId(placed.group.id)}`}
                  onHover={onHover}
                  onSelect={onSelect}
                />
              ))}
            </g>
          </svg>
          <ZoomControls testId={testId} />
          <div
            class="vx-pyramid-inspector"
            aria-live="polite"
            data-pinned={looked && looked.id === selectedId ? 'true' : undefined}
            data-testid={`${testId}-inspector`}
          >
            {looked && <Inspector group={looked} />}
          </div>
        </div>
      </Port>
      <ul class="vx-pyramid-legend" aria-label="Swarm pyramid legend" data-testid={`${testId}-legend`}>
        {pyramid.legend.map(({ color, label }) => (
          <li key={label}>
            <Swatch color={color} />
            {label}
          </li>
        ))}
      </ul>
    </div>
  )
}

/** For test ids: names of categories may hold anything. */
const safeId = (id: string) => id.replace(/[^\w-]/g, '_')

/**
 * The same patch of colour serves the legend and the heading of the inspector, which links the
 * two.
 */
const Swatch = ({ color }: { color: string }) => <span class="vx-pyramid-swatch" style={{ background: color }} />

/**
 * The buttons have no handler of their own: `ZoomAndPan` listens for clicks on the stage and reads
 * `data-zoom-by`. It also writes the percentage into the `output`, which is therefore left empty
 * here.
 */
const ZoomControls = ({ testId }: { testId: string }) => {
  // The values of `by` are a contract with `ZoomAndPan`: 'fit' resets, 'in' enlarges by 1.3, and
  // whatever else a button carries makes the drawing smaller.
  const button = (by: 'out' | 'in' | 'fit', text: string, label: string) => (
    <Button
      color="secondary"
      variant="ghost"
      size="xs"
      testId={`${testId}-zoom-${by === 'fit' ? 'reset' : by}`}
      attrs={{ 'aria-label': label, 'data-zoom-by': by }}
    >
      {text}
    </Button>
  )
  return (
    // biome-ignore lint/a11y/useSemanticElements: no fields of a form
    <div class="vx-pyramid-zoom" role="group" aria-label="Zoom and pan controls">
      {button('out', '−', 'Zoom out')}
      <output data-testid={`${testId}-zoom-readout`} />
      {button('in', '+', 'Zoom in')}
      {button('fit', 'Fit', 'Reset zoom and pan')}
    </div>
  )
}

/**
 * Needs an entry for each kind of group, as the inspector looks its second line up here.
 */
const kinds = { tracker: 'Tracker', 'dht-band': 'DHT band', 'peer-state': 'Peers', category: 'Model category' } as const

/**
 * Gets the group itself and not its placed form, so a name that the drawing cuts at 32 characters
 * stands here in full. Lines and models serve as their own keys, which asks for no repeats within
 * a list.
 */
const Inspector = ({ group: { label, kind, color, details } }: { group: SwarmPyramidGroup }) => (
  <>
    <h3>
      <Swatch color={color} />
      {label}
    </h3>
    <p class="vx-pyramid-kind">{kinds[kind]}</p>
    {details?.lines?.map((line) => (
      <p key={line}>{line}</p>
    ))}
    {details?.topModels && details.topModels.length > 0 && (
      <>
        <h4>Busiest models</h4>
        <ul>
          {details.topModels.map((model) => (
            <li key={model} title={model}>
              {model}
            </li>
          ))}
        </ul>
      </>
    )}
  </>
)
