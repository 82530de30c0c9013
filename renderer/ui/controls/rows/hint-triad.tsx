import { warnWordBudget } from '../../copy-budget.ts'
import type { IconName } from '../../icons/icon-paths.ts'
import { StaticGlyphTile } from './glyph-tile.tsx'

export interface HintTriadProps {
  /** By which the thing that it explains refers to it. */
  readonly id: string
  readonly icon?: IconName
  readonly glyph?: string
  readonly name: string
  readonly sentence: string
  readonly open: boolean
  readonly className?: string
  readonly testId?: string
}

/** An icon, a name and a sentence that explain a thing. Screen readers find them also while they don't show. */
export const HintTriad = ({ id, icon, glyph, name, sentence, open, className, testId }: HintTriadProps) => {
  warnWordBudget('HintTriad', 'name', name, 2)
  warnWordBudget('HintTriad', 'sentence', sentence, 12)
  return (
    <div
      id={id}
      class={className ? `vx-hint ${className}` : 'vx-hint'}
      role="tooltip"
      data-open={open ? 'true' : 'false'}
      data-testid={testId}
    >
      <StaticGlyphTile icon={icon} glyph={glyph} />
      <strong class="vx-hint-name">{name}</strong>
      <span class="vx-hint-sentence">{sentence}</span>
    </div>
  )
}
