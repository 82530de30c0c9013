/*
 * Groups rows of settings under a title, either in plain sight or inside a block that opens and
 * closes. Both forms put the rows into a `RowList` and leave the list out when there is nothing to
 * draw. Neither keeps state: whether a block is open is worked out from `openIds` on each render.
 */
import type { ComponentChildren } from 'preact'
import { warnWordBudget } from '../../copy-budget.ts'
import type { AttributesOf } from '../../headless/parts.ts'
import { Advanced } from './advanced.tsx'
import { RowList } from './row.tsx'

export interface SettingsSectionProps {
  readonly title: string
  /**
   * Leaves out the heading alone; the list is still named by `title` for screen readers.
   */
  readonly hideTitle?: boolean
  /** Of the size `settings`. */
  readonly rows?: ComponentChildren
  /** Stands below the rows. */
  readonly after?: ComponentChildren
  readonly testId?: string
  /**
   * Spread last, so a `class` given here replaces the section's own.
   */
  readonly attrs?: AttributesOf<'section'>
}

/** Settings that belong together, under their title. */
export const SettingsSection = ({ title, hideTitle, rows, after, testId, attrs }: SettingsSectionProps) => {
  warnWordBudget('SettingsSection', 'title', title, 4)
  return (
    <section class="vx-settings-section" data-testid={testId} {...attrs}>
      {!hideTitle && <h2 class="vx-settings-title">{title}</h2>}
      {drawsAnything(rows) && <RowList label={title}>{rows}</RowList>}
      {after}
    </section>
  )
}

export interface AdvancedSettingsBlockProps {
  readonly id: string
  /** The blocks that are open. */
  readonly openIds: ReadonlyArray<string>
  readonly label?: string
  readonly rows?: ComponentChildren
  readonly testId?: string
  /**
   * Gets the id too, so that one handler can serve several blocks. The owner has to add the id to
   * `openIds` or take it out.
   */
  readonly onToggle: (id: string, open: boolean) => void
}

/** Settings that few people need. */
export const AdvancedSettingsBlock = (props: AdvancedSettingsBlockProps) => {
  const { id, openIds, label, rows, testId = `advanced-${id}`, onToggle } = props
  return (
    <Advanced open={openIds.includes(id)} label={label} testId={testId} onOpenChange={(open) => onToggle(id, open)}>
      <div class="vx-settings-advanced">
        {drawsAnything(rows) && <RowList label={label ?? 'Advanced'}>{rows}</RowList>}
      </div>
    </Advanced>
  )
}

/** Callers leave rows out by null. */
const drawsAnything = (children: ComponentChildren) => [children].flat().some(Boolean)
