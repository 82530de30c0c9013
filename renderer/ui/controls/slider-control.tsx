/*
 * Draws a slider for a single number, with an optional line above it that shows the label, the
 * value and its unit. The headless `Slider` reports moves, and `onChange` passes them to the
 * owner, who holds the value.
 */
import { Slider } from '../headless/slider/slider.tsx'

export interface SliderControlProps {
  readonly value: number
  readonly min?: number
  readonly max?: number
  /**
   * Also sets the large step, which is ten times this one: 5 gives 50.
   */
  readonly step?: number
  readonly disabled?: boolean
  /** Stands above it, with the value. */
  readonly label?: string
  /** Follows the value there. */
  readonly unit?: string
  readonly ariaLabel?: string
  readonly className?: string
  readonly testId?: string
  readonly onChange: (value: number) => void
}

/**
 * A move is passed on only if its value is a plain number; other shapes are dropped. The field in
 * the thumb is named by `ariaLabel`, else by `label`, else "Slider".
 */
export const SliderControl = ({ step = 1, label, unit, className, onChange, ...props }: SliderControlProps) => (
  <Slider
    value={props.value}
    min={props.min}
    max={props.max}
    step={step}
    largeStep={step * 10}
    disabled={props.disabled}
    onMoved={({ value }) => typeof value === 'number' && onChange(value)}
  >
    {({ root, output, control, track, indicator, thumb, values }) =>
      root(
        <div class={className ? `vx-slider-wrap ${className}` : 'vx-slider-wrap'} data-testid={props.testId}>
          {label && (
            <div class="vx-slider-header">
              <span>{label}</span>
              {output(
                <output class="vx-slider-output">
                  {values[0]}
                  {unit}
                </output>,
              )}
            </div>
          )}
          {control(
            <div class="vx-slider-control">
              {track(
                <div class="vx-slider-track">
                  {indicator(<div class="vx-slider-range" />)}
                  {thumb(<div class="vx-slider-thumb" />, <input aria-label={props.ariaLabel ?? label ?? 'Slider'} />)}
                </div>,
              )}
            </div>,
          )}
        </div>,
      )
    }
  </Slider>
)
