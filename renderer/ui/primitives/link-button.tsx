import type { ComponentChildren } from 'preact'
import { type AttributesOf, presentAttr } from '../headless/parts.ts'
import { type ButtonLook, buttonAttrs } from './button.tsx'

export interface LinkButtonProps extends ButtonLook {
  readonly href: string
  /** Leads out of the program, to a window that can't reach back. By default, every address on the web. */
  readonly external?: boolean
  /** Leaves the page for one that the server draws. By default, the addresses that the server answers itself. */
  readonly native?: boolean
  readonly selected?: boolean
  readonly disabled?: boolean
  readonly testId?: string
  /** Further attributes; they win over all others. */
  readonly attrs?: Omit<AttributesOf<'a'>, 'href' | 'role'>
  readonly onClick?: (event: MouseEvent) => void
  readonly children?: ComponentChildren
}

/** A link that looks like a button. */
export const LinkButton = ({
  href,
  external = /^https?:\/\//.test(href),
  native = /^\/api\/|^\/chat\/?$|^\/chat\?/.test(href),
  selected,
  disabled,
  testId,
  attrs,
  onClick,
  children,
  ...look
}: LinkButtonProps) => (
  <a
    {...buttonAttrs(look)}
    href={disabled ? undefined : href}
    target={external ? '_blank' : native ? '_top' : undefined}
    rel={external ? 'noopener noreferrer' : undefined}
    data-native-nav={native ? 'true' : undefined}
    data-selected={presentAttr(selected)}
    data-disabled={presentAttr(disabled)}
    data-testid={testId}
    aria-disabled={disabled ? 'true' : undefined}
    onClick={disabled ? undefined : onClick}
    {...attrs}
  >
    <span class="vx-btn-inner">{children}</span>
  </a>
)
