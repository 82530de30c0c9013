/*
 * Draws the parts that panels, bars and dialogs are put together from. They keep no state of their
 * own: what they show comes in as props, and presses and typing go out through callbacks or the
 * hud. Field, Drawer and AdvancedFields take the hud itself, since they change its texts, the open
 * panel or the advanced fold. Modal also moves the focus when it appears.
 */
import type { ComponentChildren } from 'preact'
import { registerModal } from '#platform/page/index.ts'
import { Advanced } from '../../ui/controls/rows/advanced.tsx'
import { GlyphTile } from '../../ui/controls/rows/glyph-tile.tsx'
import { PanelHeader } from '../../ui/controls/rows/panel-header.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { StatusRing, type StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import type { Hud, TypedTexts } from './hud-model.ts'

/** What the screen is built of. */

interface ButtonProps {
  readonly label: string
  readonly hint?: string
  readonly primary?: boolean
  /** For one of several choices. */
  readonly pressed?: boolean
  readonly onPress: () => void
}

/**
 * Without pressed, Preact writes no aria-pressed, so this is a plain button; false is written out
 * and makes it a switch that is off.
 */
export const Button = ({ label, hint, primary, pressed, onPress }: ButtonProps) => (
  <button
    type="button"
    class="ww-btn"
    title={hint}
    aria-pressed={pressed}
    data-variant={primary ? 'primary' : undefined}
    onClick={onPress}
  >
    {label}
  </button>
)

interface TileProps extends Pick<ButtonProps, 'label' | 'hint' | 'onPress'> {
  readonly icon: IconName
  /**
   * Undefined means that the tile has no state, which is not the same as false, a state that is
   * off.
   */
  readonly active?: boolean
  /** Whether it switches something on and off. */
  readonly toggle?: boolean
}

export const Tile = ({ label, hint, icon, active, toggle, onPress }: TileProps) => (
  <GlyphTile
    label={label}
    icon={icon}
    active={active}
    className={toggle ? 'ww-tile-toggle' : undefined}
    // What only acts has no state to tell.
    attrs={{ title: hint ?? label, ...(active === undefined && { 'aria-pressed': undefined }) }}
    onPress={onPress}
  />
)

export type Ring = Pick<StatusRingProps, 'state' | 'tone' | 'settled' | 'label'>

/**
 * The three tones may go without a label, the others need one. A settled ring is an idle one with
 * a mark: settled('Saved') gives state idle and settled true.
 */
export const ring = {
  ok: (label?: string): Ring => ({ state: 'semantic', tone: 'ok', label }),
  warn: (label?: string): Ring => ({ state: 'semantic', tone: 'warn', label }),
  alert: (label?: string): Ring => ({ state: 'semantic', tone: 'alert', label }),
  working: (label: string): Ring => ({ state: 'working', label }),
  idle: (label: string): Ring => ({ state: 'idle', label }),
  settled: (label: string): Ring => ({ state: 'idle', settled: true, label }),
}

interface FieldProps {
  readonly hud: Hud
  readonly field: keyof TypedTexts
  readonly label: string
  readonly placeholder?: string
  readonly hint?: string
  /**
   * Whatever the kind, the hud gets text: a number field passes on "12", and an entry that is no
   * number arrives as an empty text.
   */
  readonly kind?: 'text' | 'time' | 'number'
  /**
   * Bounds the browser's arrows and validity only: with a max of 10, a typed 99 still reaches the
   * hud.
   */
  readonly range?: { readonly min: number; readonly max: number }
  /** In place of an empty text. */
  readonly instead?: string
  readonly onEnter?: () => void
}

/**
 * The hud holds the text: input goes to hud.type, and the value comes back with the next drawing.
 * What stands in through instead is only shown and not written to hud.texts.
 */
export const Field = ({ hud, field, label, placeholder = label, kind = 'text', ...props }: FieldProps) => (
  <input
    type={kind as 'text'} // for the compiler, each type is another element
    class="ww-input"
    aria-label={label}
    placeholder={placeholder}
    title={props.hint}
    {...props.range}
    value={hud.texts[field] || props.instead || ''}
    onInput={(event) => hud.type(field, event.currentTarget.value)}
    // While Japanese is written, Enter chooses characters.
    onKeyDown={({ key, isComposing }) => key === 'Enter' && !isComposing && props.onEnter?.()}
  />
)

export const ReadOnlyField = ({ label, value }: { label: string; value: string }) => (
  <input class="ww-input" aria-label={label} value={value} readOnly />
)

interface Holder {
  readonly children: ComponentChildren
}

export const Fields = ({ children, label }: Holder & { label?: string }) => (
  // biome-ignore lint/a11y/useAriaPropsSupportedByRole: it has a role whenever it has a name
  <div class="ww-fields" role={label ? 'group' : undefined} aria-label={label}>
    {children}
  </div>
)

export const Section = ({ title, children }: Holder & { title: string }) => (
  <section class="ww-section">
    <h3 class="ww-section-title">{title}</h3>
    {children}
  </section>
)

export const List = ({ children }: Holder) => <div class="ww-list">{children}</div>

interface RowProps {
  readonly ring?: Ring
  readonly label: string
  readonly detail?: string
  readonly hint?: string
  /** The label may take several lines. */
  readonly wraps?: boolean
  readonly children?: ComponentChildren
}

/**
 * Here and in Empty and Modal, ring is the prop and hides the set of makers above.
 */
export const Row = ({ ring, label, detail, hint, wraps, children }: RowProps) => (
  <div class="ww-row" title={hint}>
    {ring && <StatusRing {...ring} />}
    <span class="ww-row-label" data-wrap={wraps ? 'true' : undefined}>
      {label}
    </span>
    {detail && <span class="ww-muted">{detail}</span>}
    {children}
  </div>
)

interface EmptyProps {
  readonly text: string
  readonly ring?: Ring
  readonly add?: { readonly label: string; readonly onPress: () => void }
}

export const Empty = ({ text, ring, add }: EmptyProps) => (
  <div class="ww-empty">
    <StatusRing {...ring} decorative />
    <span>{text}</span>
    {add && <Tile icon="plus" {...add} />}
  </div>
)

/**
 * Closing only sets the game's panel to none; whoever draws the drawer must leave it out then.
 */
export const Drawer = ({ hud, title, children }: Holder & { hud: Hud; title: string }) => (
  <aside class="vx-inspector-card ww-drawer ww-auto" aria-label={title}>
    <PanelHeader title={title} onClose={() => hud.act(({ game }) => game.setPanel('none'))} />
    <div class="ww-drawer-body">{children}</div>
  </aside>
)

/** Holds back what few people need. */
export const AdvancedFields = ({ hud, children }: Holder & { hud: Hud }) => (
  <Advanced open={hud.isAdvancedOpen} onOpenChange={(isAdvancedOpen) => hud.choose({ isAdvancedOpen })}>
    <Fields>{children}</Fields>
  </Advanced>
)

interface ModalProps extends Holder {
  readonly title: string
  readonly ring?: Ring
  /** Left out where the game can't go on without an answer. */
  readonly onClose?: () => void
}

/**
 * The ref must stay one function outside the component: a new one at each drawing would make
 * Preact run it again and pull the focus back to the first field while someone types in another.
 */
export const Modal = ({ title, ring, children, onClose }: ModalProps) => (
  <div class="ww-modal-backdrop ww-auto">
    <div class="ww-modal" role="dialog" aria-modal="true" aria-label={title} tabIndex={-1} ref={takeKeys}>
      <h2 class="ww-modal-title">
        {ring && <StatusRing {...ring} decorative={!ring.label} />}
        {title}
        {onClose && <Tile icon="x" label="Close" onPress={onClose} />}
      </h2>
      {children}
    </div>
  </div>
)

/** Keys belong to the dialog, not to the game behind it. No button gets them at once: a player may be about to jump. */
function takeKeys(dialog: HTMLElement | null) {
  if (!dialog) return undefined
  // The first input gets the focus, else the dialog itself, which a script can focus because its
  // tabIndex is -1.
  const field = dialog.querySelector('input') ?? dialog
  field.focus()
  return registerModal(dialog)
}
