import { logoPaths } from '../icons/logo.ts'

export type RingState = 'idle' | 'working' | 'active' | 'semantic' | 'phase' | 'mark' | 'person'
export type RingTone = 'ok' | 'alert' | 'info' | 'warn'

export interface StatusRingProps {
  /** What it shows; `idle` when left out. */
  readonly state?: RingState
  /** The colour of the state `semantic`. */
  readonly tone?: RingTone
  /** 10, 12 or 14 pixels. */
  readonly size?: number
  /** How many of three phases are done, in the state `phase`. */
  readonly phases?: number
  /** The form of the state `active`. */
  readonly activeForm?: 'dot' | 'ring'
  /** Tells an idle thing that is done from one that never ran. */
  readonly settled?: boolean
  /** Stands beside a text that says the same. */
  readonly decorative?: boolean
  readonly label?: string
  readonly testId?: string
  readonly className?: string
}

export const ringStateLabels = { ok: 'Connected', alert: 'Failed', info: 'Subagent', warn: 'Waiting' } as const

/** The small circle that says everywhere in the program what a thing is doing. */
export const StatusRing = (props: StatusRingProps) => {
  const { state = 'idle', tone = 'ok', size = 10, phases = 1, activeForm = 'dot', decorative, className } = props
  const drawnPhases = Math.min(Math.max(phases, 1), 3)
  return (
    <span
      class={className ? `vx-ring ${className}` : 'vx-ring'}
      data-state={state}
      data-tone={state === 'semantic' ? tone : undefined}
      data-size={size}
      data-form={state === 'active' ? activeForm : undefined}
      data-phases={state === 'phase' ? drawnPhases : undefined}
      data-settled={state === 'idle' && props.settled ? 'true' : undefined}
      data-testid={props.testId}
      {...(decorative ? { 'aria-hidden': 'true' } : { role: 'img', 'aria-label': props.label ?? defaultLabel(props) })}
    >
      {state === 'phase' && <Phases size={size} count={drawnPhases} />}
      {state === 'mark' && <Mark size={size} />}
    </span>
  )
}

export interface LoadingRingProps {
  readonly size?: number
  readonly label?: string
  readonly className?: string
}

/** Says that something is on its way. */
export const LoadingRing = ({ size = 12, label = 'Loading', className }: LoadingRingProps) => (
  <StatusRing state="working" size={size <= 10 ? 10 : size <= 12 ? 12 : 14} label={label} className={className} />
)

function defaultLabel({ state = 'idle', tone = 'ok', phases = 1, settled }: StatusRingProps): string {
  switch (state) {
    case 'idle':
      return settled ? 'Done' : 'Idle'
    case 'working':
      return 'Working'
    case 'active':
      return 'Current'
    case 'semantic':
      return ringStateLabels[tone]
    case 'phase':
      return phases === 1 ? '1 phase done' : `${phases} phases done`
    case 'mark':
      return 'Vantrel'
    case 'person':
      return 'Person'
  }
}

const OUTER_STROKE = 1.25

/** One circle in another for each phase that is done, the outermost first. */
const Phases = ({ size, count }: { size: number; count: number }) => {
  const centre = size / 2
  const outerRadius = centre - OUTER_STROKE / 2
  return (
    <svg class="vx-ring-svg" viewBox={`0 0 ${size} ${size}`} width={size} height={size} fill="none" aria-hidden="true">
      {[0, 1, 2].slice(0, count).map((index) => (
        <circle
          key={index}
          class={index === 0 ? 'vx-ring-phase vx-ring-phase-outer' : 'vx-ring-phase'}
          cx={centre}
          cy={centre}
          r={(outerRadius * (1 - index / 3)).toFixed(3)}
          stroke-width={index === 0 ? OUTER_STROKE : 1}
          pathLength="1"
        />
      ))}
    </svg>
  )
}

const Mark = ({ size }: { size: number }) => (
  <svg
    class="vx-ring-svg"
    viewBox="0 0 64 64"
    width={size}
    height={size}
    fill="none"
    aria-hidden="true"
    data-no-autosize="true"
  >
    {Object.values(logoPaths()).map((path) => (
      <path key={path} class="vx-ring-mark" d={path} stroke="currentColor" stroke-width="5" stroke-linecap="round" />
    ))}
  </svg>
)
